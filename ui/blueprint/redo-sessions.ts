import type { FieldKey } from './blueprint';

export interface RedoSession {
  readonly key: FieldKey;
  readonly note: string;
  /** Why it failed or stopped; empty while it runs. */
  readonly message: string;
  /** What the assistant wrote, when it could not be used. */
  readonly raw: string;
}

/** The last field of each book that was redone, until that succeeds: its form comes back with its editor. */
export const redoSessions = new Map<string, RedoSession>();
