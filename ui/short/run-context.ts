/** What the engine gives to whatever does one job of a run. */

import type { ModelRef } from '../../common/records/shared';
import type { BookProfile } from '../book/book-profile';
import type { ModelRoutes, RouteStage } from '../shell/model-routes';
import type { Invoke, On } from '../shell/request';
import type { ShortJob, ShortPauseReason, ShortRun } from './run-model';
import type { RunStorage } from './run-storage';

export interface ShortNotice {
  readonly key: string;
  readonly kind: 'ok' | 'err' | 'hint';
  readonly title: string;
  readonly body: string;
  readonly workspaceId: string;
}

export interface ShortEngineDeps {
  readonly invoke: Invoke;
  readonly on: On;
  readonly storage: RunStorage;
  readonly loadProfile: (workspaceId: string) => Pick<BookProfile, 'modelRoutes'>;
  readonly globalRoutes?: () => ModelRoutes;
  readonly notify?: (notice: ShortNotice) => void;
  readonly now?: () => number;
  readonly sleep?: (ms: number) => Promise<void>;
  /** How often a prompt is sent again while somebody else has the workspace's assistant. */
  readonly busyRetryMax?: number;
  readonly busyRetryMs?: number;
}

/** "next": go on with the next job. "stop": the run was paused, or is no longer this one. */
export type JobOutcome = 'next' | 'stop';

export interface Stopped {
  readonly stop: true;
}

export interface TurnResult {
  readonly stop?: undefined;
  /** Of the result file. */
  readonly text: string;
  readonly unchanged: boolean;
  /** The turn was begun earlier: what it changed may have been in the files before this job was taken up again. */
  readonly resumed?: boolean;
}

export type TurnOutcome = TurnResult | Stopped;

export interface TurnOptions {
  /** Whose model does the work. */
  readonly stage?: RouteStage;
  /** Goes before every other choice of a model. */
  readonly model?: ModelRef;
  /** The result may be the same as before. */
  readonly allowUnchanged?: boolean;
}

/** A job, its prompt, and the file that is to come of it. */
export interface Turn extends TurnOptions {
  readonly workspaceId: string;
  readonly job: ShortJob;
  readonly prompt: string;
  readonly resultPath: string;
}

/**
 * Answers and changes count only while the run is still the one that the job was begun for: after a redo, a discard
 * or a new run of the same story, `get` and `update` find none.
 */
export interface ShortEngineContext {
  readonly deps: ShortEngineDeps;
  now(): number;
  get(workspaceId: string): ShortRun | null;
  commit(run: ShortRun): ShortRun;
  update(workspaceId: string, change: (run: ShortRun) => ShortRun): ShortRun | null;
  /** null for a file that is not there; fails for one that cannot be read. */
  read(workspaceId: string, path: string): Promise<string | null>;
  agentRound(
    workspaceId: string,
    job: ShortJob,
    prompt: string,
    resultPath: string,
    options?: TurnOptions,
  ): Promise<TurnOutcome>;
  pauseWith(workspaceId: string, reason: ShortPauseReason, message: string, resetJobId?: string): Stopped;
  finish(workspaceId: string, job: ShortJob, note?: string): void;
}

/** What a turn needs besides the context. */
export interface TurnTools {
  readonly context: ShortEngineContext;
  /** Whether anybody still waits for the turn: the run goes on, and was not paused meanwhile. */
  isOn(): boolean;
  sleep(ms: number): Promise<void>;
}
