/** What the engine gives to whatever does one job of a run. */

import type { ModelRef } from '../../common/records/shared';
import type { BookProfile } from '../book/book-profile';
import type { ModelRoutes, RouteStage } from '../shell/model-routes';
import type { Invoke, On } from '../shell/request';
import type { OneClickJob, OneClickRun, PauseReason } from './run-model';
import type { RunStorage } from './run-storage';

export interface RunNotice {
  readonly key: string;
  readonly kind: 'err' | 'hint' | 'ok';
  readonly title: string;
  readonly body: string;
  readonly workspaceId: string;
}

export interface OneClickDeps {
  readonly invoke: Invoke;
  readonly on: On;
  readonly storage: RunStorage;
  readonly loadProfile: (workspaceId: string) => BookProfile;
  readonly globalRoutes?: () => ModelRoutes;
  readonly notify?: (notice: RunNotice) => void;
  readonly now?: () => number;
  /** YYYY-MM-DD. */
  readonly today?: () => string;
  readonly sleep?: (ms: number) => Promise<void>;
  /** How often a prompt is sent again while somebody else has the book's assistant. */
  readonly busyRetryMax?: number;
  readonly busyRetryMs?: number;
}

/** "next": the job is finished. "stop": the run was paused, or belongs to somebody else now. */
export type JobOutcome = 'next' | 'stop';

export interface Stopped {
  readonly stop: true;
}

export interface RoundResult {
  readonly stop?: undefined;
  /** Of the result file. */
  readonly text: string;
  readonly unchanged?: boolean;
}

export interface RoundOptions {
  /** Whose model does the work; planning when absent. */
  readonly stage?: RouteStage;
  /** The assistant may find nothing to change. */
  readonly allowUnchanged?: boolean;
}

/**
 * Answers and changes count only while the run is still the one that the job was begun for: after a redo, a discard
 * or a new run of the same book, `get` and `update` find none.
 */
export interface RunContext {
  readonly deps: OneClickDeps;
  now(): number;
  today(): string;
  sleep(ms: number): Promise<void>;
  get(workspaceId: string): OneClickRun | null;
  commit(run: OneClickRun): OneClickRun;
  update(workspaceId: string, change: (run: OneClickRun) => OneClickRun): OneClickRun | null;
  /** null for a file that is not there; fails for one that cannot be read. */
  read(workspaceId: string, path: string): Promise<string | null>;
  /** Has the assistant do the job's work, and answers with the file that it was to write. */
  agentRound(
    workspaceId: string,
    job: OneClickJob,
    prompt: string,
    resultPath: string,
    options?: RoundOptions,
  ): Promise<RoundResult | Stopped>;
  pauseWith(workspaceId: string, reason: PauseReason, message: string, resetJobId?: string): Stopped;
  finish(workspaceId: string, job: OneClickJob, note?: string): void;
}

/** Where a run comes from, when not from this computer's author. */
export interface RunOrigin {
  readonly source?: 'phone';
  readonly model?: ModelRef | null;
}

export const sourceOf = ({ source, model }: RunOrigin = {}): Pick<OneClickRun, 'source' | 'model'> => ({
  ...(source === 'phone' ? { source } : {}),
  ...(model ? { model: { providerId: model.providerId, modelId: model.modelId } } : {}),
});
