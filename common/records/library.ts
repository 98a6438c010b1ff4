/** A skill of the account's library: a writing method in Markdown. */
export interface SkillItem {
  readonly id: string;
  readonly skillKey: string;
  readonly name: string;
  readonly description?: string | null;
  /** "builtin" for a skill of the service. */
  readonly source: string;
  readonly enabled: boolean;
  readonly body?: string;
}

export interface SkillReference {
  readonly path: string;
  readonly content: string;
}

export interface SkillPack {
  readonly skillKey: string;
  readonly name: string;
  readonly description: string;
  readonly body: string;
  readonly references: readonly SkillReference[];
}

export interface SkillImported {
  readonly skillKey: string;
  /** An existing skill of that key was replaced. */
  readonly updated?: boolean;
}

export type SkillFileImport =
  | { readonly canceled: true }
  | {
      readonly canceled: false;
      readonly skillKey: string;
      readonly name: string;
      readonly updated: boolean;
      readonly references: number;
      readonly skippedRefs: number;
    };

export type ProseStage = 'write' | 'revise';

/** The prose skill of a writing stage, or why there is none. */
export interface ProseSkillReply {
  readonly enabled: boolean;
  readonly skillKey?: string | null;
  readonly name?: string;
  readonly version?: string;
  readonly source?: string;
  readonly stage?: string;
  readonly usage?: string;
  readonly text?: string;
  readonly checker?: string | null;
  readonly reason?: string | null;
}

export interface PromptVariant {
  readonly id: string;
  readonly title: string;
  readonly body: string;
}

interface PromptLibraryUnit {
  readonly key: string;
  /** false withdraws every variant of the unit. */
  readonly selectable?: boolean;
  readonly variants?: readonly PromptVariant[];
}

export interface PromptLibrary {
  readonly version?: string;
  readonly payload: { readonly units: readonly PromptLibraryUnit[] };
}

/** A published snapshot; its lists are checked row by row where they are used. */
export interface PlanPresetSnapshot {
  readonly version?: string;
  readonly payload: {
    readonly genres?: readonly unknown[];
    readonly presets?: readonly unknown[];
    readonly ideas?: readonly unknown[];
    readonly synopses?: readonly unknown[];
    readonly extras?: readonly unknown[];
    readonly hooks?: readonly unknown[];
  };
}

interface ShortChannel {
  readonly id: string;
  readonly name: string;
  readonly sort: number;
}

export interface ShortGenre extends ShortChannel {
  /** Ids of the channels that the genre belongs to. */
  readonly channels: readonly string[];
  readonly hint?: string;
}

export interface ShortTag extends ShortChannel {
  readonly aliases: readonly string[];
}

export interface ShortTaxonomy {
  readonly platform: string;
  readonly version: string;
  readonly publishedAt?: string | null;
  readonly payload: {
    readonly schema: number;
    readonly platform: string;
    readonly channels: readonly ShortChannel[];
    readonly genres: readonly ShortGenre[];
    readonly tags: readonly ShortTag[];
  };
}

export interface ShortTrendMove {
  readonly id: string;
  readonly reason: string;
  readonly confidence: string;
}

interface ShortTrendTag extends ShortTrendMove {
  readonly name: string;
}

export interface TrendSignal {
  readonly trend: string;
  readonly evidence: string;
  readonly source: string;
  readonly confidence: string;
}

export interface ShortTrendDigest {
  readonly day: string;
  readonly model: string;
  readonly payload: {
    readonly summary: string;
    readonly rising: readonly ShortTrendMove[];
    readonly declining: readonly ShortTrendMove[];
    readonly newTags: readonly ShortTrendTag[];
    readonly signals: readonly TrendSignal[];
    readonly honesty: readonly string[];
  };
}

/** What the author fills in for a topic radar. */
export interface RadarWishes {
  readonly platform: string;
  readonly channel: string;
  readonly genres: string;
  readonly readers: string;
  readonly length: string;
  /** What the author will not or must not write. */
  readonly avoid: string;
  readonly ideas: string;
  readonly allowWeb: boolean;
  readonly count: number;
}

export interface RadarAutoSetting {
  readonly enabled: boolean;
  readonly cadenceHours: number;
  readonly input?: RadarWishes | null;
}

export interface RadarAutoScan extends RadarAutoSetting {
  readonly lastScanAt: string | null;
}
