/** What the service last said, for the time when it cannot be asked. It goes with the sign-in. */

import { readStored, storedKeys, writeStored } from './storage';

/** How long a start waits for the service before it goes on with what is known here. */
export const PATIENCE_MS = 5_000;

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

export function forgetRemembered(): void {
  for (const key of storedKeys(PREFIX)) writeStored(key, null);
}
