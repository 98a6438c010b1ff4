import type { BlueprintFields, FieldKey } from './blueprint';

/** The order of the fields below the title and the synopsis. */
export const BODY_KEYS = [
  'protagonist',
  'goldenFinger',
  'conflict',
  'world',
  'hooks',
  'villains',
  'antiTropes',
  'style',
  'banned',
] as const satisfies readonly FieldKey[];

/** The most characters of the fields that are one text. */
export const LIMITS = {
  oneLine: 60,
  synopsis: 400,
  protagonist: 300,
  goldenFinger: 200,
  world: 400,
} as const;

const filled = (lines: readonly string[]) => lines.filter((line) => line.trim() !== '');

/** A typed value without the blank lines of its lists; what else is wrong with it, its check says. */
export function normalizeLines(key: FieldKey, value: unknown): unknown {
  if (key === 'villains' || key === 'antiTropes') return filled(value as BlueprintFields[typeof key]);
  if (key !== 'hooks') return value;
  const hooks = value as BlueprintFields['hooks'];
  return { ...hooks, expect: filled(hooks.expect) };
}
