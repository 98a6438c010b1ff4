export interface NovelPlanStep {
  readonly key: string;
  readonly title: string;
  /** From 0. */
  readonly index: number;
  readonly current: boolean;
  readonly completed: boolean;
  /** Under which its text stands in the setting collection. */
  readonly category?: string;
  /** Keys of the steps that it builds on. */
  readonly dependsOn?: readonly string[];
}

export interface NovelPlanStepDefinition {
  readonly key: string;
  readonly title: string;
  readonly index: number;
}

export interface NovelPlanSummary {
  readonly id: string;
  readonly title: string;
  /** Steps done. */
  readonly step: number;
  readonly total: number;
  readonly done: boolean;
  readonly updatedAt: string;
}

export interface NovelPlan extends NovelPlanSummary {
  readonly workspaceId: string;
  /** The book's canon base. */
  readonly baseId?: string | null;
  readonly steps: readonly NovelPlanStep[];
  /** Step key to the step's text. */
  readonly products: Readonly<Record<string, string>>;
  readonly appliedReferenceBaseIds?: readonly string[];
  readonly appliedSkillIds?: readonly string[];
  readonly decisions?: string;
  /** Keys of steps that may no longer fit after an earlier one was edited. */
  readonly reviewSteps?: readonly string[];
  readonly contextWarnings?: readonly string[];
  readonly contextErrors?: readonly string[];
  /** The prompt of the current step, or of the step that was asked for. */
  readonly prompt?: string;
  readonly promptStepKey?: string;
}

export interface NovelPlanDraft {
  readonly workspaceId: string;
  readonly baseId?: string;
  readonly title?: string;
  /** true begins a new plan; without it the plan in progress comes back. */
  readonly restart?: boolean;
  readonly referenceBaseIds?: readonly string[];
  readonly skillIds?: readonly string[];
}

export interface NovelPlanAdvance {
  readonly step?: string;
  readonly product?: string;
  readonly title?: string;
  readonly decisions?: string;
  readonly clearReviewStep?: string;
  readonly rewindTo?: number;
  readonly expectedStep?: number;
  readonly referenceBaseIds?: readonly string[];
  readonly skillIds?: readonly string[];
  readonly editCompleted?: boolean;
}
