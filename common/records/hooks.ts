export type HookStatus = 'planned' | 'planted' | 'resolved' | 'abandoned';
export type HookKind = 'plot' | 'mystery' | 'promise' | 'threat' | 'relation' | 'item';

/** One foreshadowing hook of a book's ledger. */
export interface HookDto {
  readonly id: string;
  readonly workspaceId: string;
  readonly title: string;
  readonly detail?: string | null;
  readonly status: HookStatus;
  /** Absent counts as "plot". */
  readonly kind?: HookKind | null;
  /** 1 high, 2 medium, 3 low; absent counts as 2. */
  readonly priority?: number | null;
  readonly readerQuestion?: string | null;
  /** Of a planned hook: the chapter in which it is to be planted. */
  readonly plantedChapter?: number | null;
  readonly plantedPath?: string | null;
  readonly dueChapter?: number | null;
  readonly resolvedChapter?: number | null;
  readonly resolvedPath?: string | null;
  readonly lastAdvancedChapter?: number | null;
  /** One line per event. */
  readonly notes?: string | null;
  readonly entryIds?: readonly string[] | null;
  readonly updatedAt?: string;
}

interface HookFields {
  readonly detail?: string;
  readonly plantedPath?: string;
  readonly plantedChapter?: number;
  readonly dueChapter?: number;
  readonly entryIds?: readonly string[];
  readonly notes?: string;
  readonly kind?: HookKind;
  readonly readerQuestion?: string;
  readonly priority?: number;
}

export interface HookDraft extends HookFields {
  readonly workspaceId: string;
  readonly title: string;
  /** Without it the hook counts as planted. */
  readonly status?: HookStatus;
}

/** Only the fields given change; a chapter cannot be cleared. */
export interface HookPatch extends HookFields {
  readonly title?: string;
  readonly lastAdvancedChapter?: number;
}

export interface HookPlanting {
  readonly plantedPath?: string;
  readonly plantedChapter?: number;
}

export interface HookResolution {
  readonly resolvedPath?: string;
  readonly resolvedChapter?: number;
}
