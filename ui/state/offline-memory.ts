/** What the service last said, for the time when it cannot be asked. It goes with the sign-in. */

import { readStored, storedKeys, writeStored } from './storage';

const PREFIX = 'nimbra.offline.v1.';

export const remember = (name: string, value: unknown): void =>
  writeStored(PREFIX + name, JSON.stringify(value));

/** Null for what was never said. */
export function recall<Value>(name: string): Value | null {
  try {
    return JSON.parse(readStored(PREFIX + name) ?? 'null') as Value | null;
  } catch {
    return null;
  }
}

/** How long each step of a start waits for the service before it goes on with what is known here. */
export const patienceMs = (): number => (recall<readonly unknown[]>('workspaces')?.length ? 1_500 : 5_000);

export function forgetRemembered(): void {
  for (const key of storedKeys(PREFIX)) writeStored(key, null);
}
