import type { RebuildBatchChapter } from './rebuild-batch';

/** The batch that the assistant works on, as it outlives the window. */
interface RebuildPendingBatch {
  readonly chapters: readonly number[];
  /** Fingerprints of the chapters as they were handed over. */
  readonly prints?: readonly number[];
  readonly resultPath: string;
  readonly stub: string;
  /** When it was handed over, in ms. */
  readonly at?: number;
}

interface Kept extends Omit<RebuildPendingBatch, 'chapters'> {
  readonly batch: readonly Pick<RebuildBatchChapter, 'ch'>[];
}

function parse(json: string): RebuildPendingBatch | null {
  try {
    const { chapters, prints, resultPath, stub, at } = JSON.parse(json);
    const isBatch = Array.isArray(chapters) && typeof resultPath === 'string' && typeof stub === 'string';
    if (!isBatch) return null;
    return {
      chapters,
      resultPath,
      stub,
      ...(Array.isArray(prints) ? { prints } : {}),
      ...(typeof at === 'number' ? { at } : {}),
    };
  } catch {
    return null;
  }
}

/** Remembers one batch for each book. A storage that refuses loses only that. */
export function batchMemory(
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
  workspaceId: string,
) {
  const key = `nimbra.rebuild.cur.${workspaceId}`;
  const forget = (): void => {
    try {
      storage.removeItem(key);
    } catch {
      // What cannot be forgotten could not be remembered either.
    }
  };
  return {
    forget,
    keep({ batch, prints, resultPath, stub, at }: Kept): void {
      try {
        const chapters = batch.map(({ ch }) => ch);
        storage.setItem(key, JSON.stringify({ chapters, prints, resultPath, stub, at }));
      } catch {
        // The wait goes on for as long as the window is open.
      }
    },
    read(): RebuildPendingBatch | null {
      let json: string | null = null;
      try {
        json = storage.getItem(key);
      } catch {
        return null;
      }
      const stored = json === null ? null : parse(json);
      if (json !== null && !stored) forget();
      return stored;
    },
  };
}
