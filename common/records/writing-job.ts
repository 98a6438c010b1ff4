import type { RadarWishes } from './library';
import type { ModelRef } from './shared';

interface Job<K extends string> {
  readonly v: 1;
  readonly kind: K;
}

interface ChapterJob<K extends string> extends Job<K> {
  readonly chapter: number;
}

interface ChapterRange {
  readonly from: number;
  readonly to: number;
}

interface PlanStepJob<K extends string> extends Job<K> {
  readonly planId: string;
  readonly stepKey: string;
  readonly title?: string;
  readonly hint?: string;
}

interface ShortJob<K extends string> extends Job<K> {
  readonly title: string;
  readonly idea: string;
  /** The story's own workspace, when it differs from the annotation's. */
  readonly shortWorkspaceId: string;
  readonly targetWords: number;
  readonly channelId: string;
  readonly genreId: string;
  readonly channelName: string;
  readonly genreName: string;
  readonly taxonomyVersion: string;
  readonly genreHint: string;
  readonly tagIds: readonly string[];
  readonly tagNames: readonly string[];
  readonly auditModel?: string;
  /** "providerId/modelId", like every `model` of a job. */
  readonly writeModel?: string;
  readonly cloudModel?: string;
  readonly knowledgeOff?: true;
}

interface RadarJob<K extends string> extends Job<K> {
  readonly resultPath?: string;
  readonly input: RadarWishes & { readonly material?: string };
}

export const WRITING_FORMS = ['long', 'short', 'drama'] as const;
export type WritingForm = (typeof WRITING_FORMS)[number];

/** What a one-click run is for. */
export const RUN_MODES = ['oneclick', 'backfill', 'batch'] as const;
export type RunMode = (typeof RUN_MODES)[number];

/** A job that the phone sends inside an annotation, normalised. */
export type WritingJob =
  | ChapterJob<'settle'>
  | ChapterJob<'settle-review'>
  | ChapterJob<'chapter-workbench'>
  | ChapterJob<'segment-plan'>
  | Job<'reference-shelf'>
  | Job<'sync-management'>
  | Job<'book-resources'>
  | Job<'blueprint-workbench'>
  | Job<'preference-study'>
  | Job<'hook-plan-check'>
  | Job<'hook-plan-generate'>
  | Job<'anchor'>
  | (Job<'structure-study'> &
      ChapterRange & {
        readonly bookId: string;
        readonly form: WritingForm;
        readonly genre: string;
        readonly question: string;
      })
  | (Job<'persona-study'> & {
      readonly bookId: string;
      readonly name: string;
      readonly budget: number;
      readonly evidenceHash: number;
      readonly aliases: readonly string[];
    })
  | (Job<'style-study'> & {
      readonly bookId: string;
      readonly protocol: 'v6' | 'lite';
      readonly count: number;
      readonly sampleHash: number;
      readonly promptRef?: { readonly shelfId: string; readonly hash: number };
    })
  | (Job<'hook-plan-review'> & { readonly generationId: string })
  | (ChapterJob<'chapter-action'> & {
      readonly action: 'write' | 'audit' | 'revise';
      readonly model: string;
      readonly draftHash: string;
      readonly auditHash: string;
      readonly overwrite: boolean;
      readonly localIds: readonly string[];
      readonly agentIndexes: readonly number[];
    })
  | (Job<'rebuild-workbench'> & ChapterRange & { readonly budget: number })
  | (Job<'rebuild-analysis'> & { readonly workbenchId: string; readonly batchToken: string })
  | PlanStepJob<'plan-step'>
  | PlanStepJob<'plan-step-input'>
  | (Job<'plan-review'> & {
      readonly planId: string;
      readonly stepKey: string;
      readonly source: '规划记录' | '当前设定集' | '本书规划文件' | '空白';
      readonly title: string;
      readonly hint: string;
    })
  | (ChapterJob<'scene-plan'> & { readonly intent: string })
  | (Job<'growth'> & { readonly action: 'review' | 'detail' })
  | (Job<'oneclick'> & {
      readonly synopsis: string;
      readonly presetId: string;
      readonly extra: string;
      readonly reviewGate: boolean;
      readonly restartPlan: boolean;
      readonly hookPlan?: true;
      readonly model?: string;
    })
  | (Job<'backfill'> & {
      readonly synopsis: string;
      readonly presetId: string;
      readonly extra: string;
      readonly tail: number;
      readonly model?: string;
    })
  | (Job<'batch'> & { readonly count: number; readonly model?: string })
  | (Job<'oneclick-attach'> & {
      readonly mode: RunMode;
      readonly startedAt: number;
    })
  | ShortJob<'short'>
  | ShortJob<'short-no-knowledge'>
  | ShortJob<'short-attach'>
  | ShortJob<'short-cloud'>
  | ShortJob<'short-cloud-attach'>
  | (Job<'short-radar'> & {
      readonly input: {
        readonly targetWords: number;
        readonly count: number;
        readonly channelId: string;
        readonly genreId: string;
        readonly emotion: string;
        readonly reader: string;
        readonly avoid: string;
        readonly material: string;
        readonly allowWeb: boolean;
      };
    })
  | RadarJob<'radar'>
  | RadarJob<'radar-manual'>
  | (Job<'ai-audit'> & ChapterRange)
  | (Job<'book-cover'> & {
      readonly title: string;
      readonly author: string;
      readonly synopsis: string;
      readonly size: string;
      readonly model: string;
    });

export type WritingJobKind = WritingJob['kind'];

/** A claimed job with the thread that it came from. */
export interface JobContext {
  readonly taskId: string;
  readonly shortId: string;
  readonly workspaceId: string;
  readonly annotationId: string;
  readonly annotationShortId: string;
  readonly job: WritingJob;
  readonly replies: readonly {
    readonly authorKind: string;
    readonly body: string;
    readonly createdAt: string;
  }[];
  /** The agent's answer, which the page is to organise (a short-story radar only). */
  readonly response?: string;
}

/** What the relay tells the page that registered for jobs. */
export type WritingJobMessage =
  | ({ readonly type: 'compose'; readonly requestId: string } & JobContext)
  | ({ readonly type: 'run' } & JobContext)
  | {
      readonly type: 'stop';
      readonly taskId: string;
      /** Absent, like the job, when the job was no longer running. */
      readonly workspaceId?: string;
      readonly job?: WritingJob;
    }
  | {
      readonly type: 'finished';
      readonly taskId: string;
      readonly workspaceId: string;
      readonly job: WritingJob;
      readonly ok: boolean;
    };

/** The page's answer to a compose request. */
export type ComposeReply =
  | { readonly prompt: string; readonly skills?: readonly string[]; readonly model?: ModelRef }
  | { readonly error: string; readonly fatal: boolean };
