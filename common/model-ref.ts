import type { ModelRef } from './records/shared';

/** The model behind "provider/model", or null: a provider's id never holds a slash, a model's id may. */
export function modelRefOf(key: string | null | undefined): ModelRef | null {
  const slash = key?.indexOf('/') ?? -1;
  if (!key || slash < 1 || slash === key.length - 1) return null;
  return { providerId: key.slice(0, slash), modelId: key.slice(slash + 1) };
}
