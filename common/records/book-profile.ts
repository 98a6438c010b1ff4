/** The settings of a book that travel between the account's computers; absent means unset. */
export interface BookProfileSettings {
  readonly manuscriptDir?: string;
  readonly writeDir?: string;
  readonly targetWords?: number;
  readonly styleIds?: readonly string[];
  readonly personaIds?: readonly string[];
  readonly skillIds?: readonly string[];
  readonly referenceEntryIds?: readonly string[];
  readonly short?: string;
  readonly proseSkill?: string;
  /** JSON text of the map from prompt unit to variant. */
  readonly promptVariants?: string;
  readonly deslop?: string;
}

export interface BookProfileInput {
  readonly title?: string;
  readonly genre?: string;
  readonly targetChapters?: number | null;
  readonly isBook?: boolean | null;
  readonly settings?: BookProfileSettings;
  readonly updatedAt?: number | null;
}

export interface BookProfileDto {
  readonly workspaceId: string;
  readonly title: string;
  readonly genre: string;
  readonly targetChapters: number | null;
  readonly isBook: boolean | null;
  readonly settings: BookProfileSettings;
  readonly updatedAt: number;
}
