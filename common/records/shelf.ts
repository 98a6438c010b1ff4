interface ShelfEntryBase {
  readonly id: string;
  readonly title: string;
  readonly addedAt: number;
  readonly size?: number;
}

export interface ShelfWorkspaceEntry extends ShelfEntryBase {
  readonly kind: 'workspace-file' | 'workspace-dir';
  readonly workspaceId: string;
  readonly path: string;
  readonly nodeId?: string;
}

export interface ShelfLocalEntry extends ShelfEntryBase {
  readonly kind: 'local-file';
  /** The file's name: its full path never leaves the core. */
  readonly localName: string;
}

/** One reference book, as windows see it. */
export type ShelfEntry = ShelfWorkspaceEntry | ShelfLocalEntry;

export interface SkippedLocalFile {
  readonly name: string;
  readonly reason: string;
}

export interface ShelfAdded {
  readonly added: readonly ShelfEntry[];
  readonly skipped: readonly SkippedLocalFile[];
}

interface ShelfFolderItem {
  readonly name: string;
  readonly path: string;
  readonly isDir: boolean;
}

/** What a granted folder holds. */
export interface ShelfFolder {
  readonly id: string;
  readonly name: string;
  readonly path: string;
  readonly items: readonly ShelfFolderItem[];
  readonly truncated: boolean;
}

export interface ShelfText {
  readonly title: string;
  readonly text: string;
  readonly encoding: string;
  readonly size: number;
}

export interface ImportedFile {
  readonly name: string;
  readonly size: number;
  readonly text: string;
}

export interface PickedManuscripts {
  readonly canceled: boolean;
  readonly files: readonly ImportedFile[];
  readonly skipped: readonly SkippedLocalFile[];
}
