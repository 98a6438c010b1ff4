/** canon: a book's own setting collection. official: read-only, of the service. */
export type KnowledgeKind = 'canon' | 'reference' | 'official';

export interface KnowledgeBase {
  readonly id: string;
  readonly name: string;
  readonly kind: KnowledgeKind;
  /** The book of a canon base. */
  readonly workspaceId?: string | null;
  readonly isOwn: boolean;
  readonly enabled: boolean;
  readonly entryCount: number;
  readonly contentBytes: number;
  readonly description?: string | null;
  /** On rows of the official catalogue only, like `licenseNote`. */
  readonly subscribed?: boolean;
  readonly licenseNote?: string | null;
}

/** An entry as lists give it: without its body. */
export interface KnowledgeEntryRow {
  readonly id: string;
  readonly baseId: string;
  readonly title: string;
  readonly category: string;
  readonly tags: readonly string[];
  readonly aliases?: readonly string[];
  readonly contentBytes: number;
  readonly updatedAt: string;
  readonly createdAt?: string;
  readonly sortOrder?: number;
  readonly enabled: boolean;
  /** "import", "wizard", or another way in. */
  readonly sourceKind: string;
  /** The import key: a second import of the same path updates the entry. */
  readonly sourcePath?: string | null;
}

export interface KnowledgeEntry extends KnowledgeEntryRow {
  readonly aliases: readonly string[];
  readonly content: string;
}

export interface KnowledgeSearchHit {
  readonly id: string;
  readonly title: string;
  readonly category: string;
  readonly sourcePath?: string | null;
  readonly snippet?: string | null;
  /** Nothing set: the match was in an alias. */
  readonly matchedIn?: { readonly title?: boolean; readonly content?: boolean; readonly tags?: boolean };
}

export interface KnowledgeBaseDraft {
  readonly name: string;
  readonly kind: 'canon' | 'reference';
  readonly description?: string;
  readonly workspaceId?: string;
}

export interface KnowledgeEntryDraft {
  readonly baseId: string;
  readonly title: string;
  readonly category: string;
  readonly content: string;
  readonly tags?: readonly string[];
}

export interface KnowledgeEntryPatch {
  readonly title?: string;
  readonly category?: string;
  readonly content?: string;
  readonly tags?: readonly string[];
}

export interface KnowledgeImportItem {
  readonly title: string;
  readonly category: string;
  readonly content: string;
  readonly sourcePath?: string;
  readonly tags?: readonly string[];
  readonly aliases?: readonly string[];
}

export interface KnowledgeImported {
  readonly created: number;
  readonly updated: number;
}

export interface KnowledgeFolderGroup {
  /** Empty for files that lie directly in the chosen folder. */
  readonly name: string;
  readonly count: number;
  readonly bytes: number;
  readonly suggestedCategory: string;
}

export interface KnowledgeFolderScan {
  /** null: the user cancelled the folder picker. */
  readonly dir: string | null;
  readonly scanned: number;
  readonly skipped: number;
  readonly totalBytes: number;
  readonly folders: readonly KnowledgeFolderGroup[];
  readonly samples: readonly string[];
}

export interface KnowledgeImportResult extends KnowledgeImported {
  readonly skipped: number;
  /** The titles of those skipped because their entries hold other words than an import of this folder wrote. */
  readonly leftAlone: readonly string[];
  readonly titleSamples: readonly { readonly from: string; readonly to: string }[];
}

export interface KnowledgeDirImport extends KnowledgeImported {
  readonly dir: string | null;
  readonly scanned: number;
  readonly skipped: number;
}

export interface InjectionQuery {
  readonly workspaceId: string;
  readonly query?: string;
  readonly stage?: string;
  readonly includeEntryIds?: readonly string[];
  readonly excludeEntryIds?: readonly string[];
}

export interface KnowledgeInjectionItem {
  readonly entryId: string;
  readonly title: string;
  readonly category: string;
  readonly baseName: string;
  readonly baseKind?: KnowledgeKind;
  readonly isCanon: boolean;
  readonly reason: string;
  readonly chars: number;
  readonly truncated: boolean;
  readonly selected: boolean;
}

/** The knowledge that a writing run would take along. */
export interface KnowledgeInjection {
  readonly items: readonly KnowledgeInjectionItem[];
  readonly text: string;
  readonly usedChars: number;
  readonly budget: number;
  readonly canonText?: string;
  readonly referenceText?: string;
}
