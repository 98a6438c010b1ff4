/** The settled summaries that this window has read. */

import type { SummaryDigest } from './storyline';

/** One reading of a summary; empty until it is there. */
interface Reading {
  /** The file's size in the tree when it was read. */
  readonly size: number | null;
  digest?: SummaryDigest;
}

const readings = new Map<string, Reading>();

const keyOf = (workspaceId: string, chapter: number) => `${workspaceId}:${chapter}`;

/** The digest of a summary whose size has not changed since. */
export function cachedSummary(workspaceId: string, chapter: number, size: number | null) {
  const reading = readings.get(keyOf(workspaceId, chapter));
  return size !== null && reading?.size === size ? (reading.digest ?? null) : null;
}

/** Begins a reading; who forgets the summary before it is kept, forgets the reading too. */
export function startSummary(workspaceId: string, chapter: number, size: number | null) {
  const reading: Reading = { size };
  readings.set(keyOf(workspaceId, chapter), reading);
  return (digest: SummaryDigest): void => {
    reading.digest = digest;
  };
}

export const forgetSummary = (workspaceId: string, chapter: number): void => {
  readings.delete(keyOf(workspaceId, chapter));
};
