/** The comment at the end of an answer, from which the phone draws its buttons. */

import { markerText } from '../../common/jobs/marker';

export type PhoneAction = 'confirm' | 'redo' | 'rerun' | 'resume' | 'skip' | 'discard';

/** How an engine's run stands. Runs of other engines add fields of their own after these. */
export interface RunMarker {
  /** "failed": a command was refused, and there is no run. */
  readonly state: 'running' | 'paused' | 'review' | 'done' | 'failed';
  readonly done: number;
  readonly total: number;
  /** What the author may reply now. */
  readonly actions: readonly PhoneAction[];
}

export const formatRunMarker = (marker: RunMarker): string => markerText('run', marker);

const emptyMarker = (state: RunMarker['state']): RunMarker => ({ state, done: 0, total: 0, actions: [] });

/** There is no run to follow. */
export const NO_RUN: RunMarker = emptyMarker('done');
/** A command that had no run to go to. */
export const FAILED_RUN: RunMarker = emptyMarker('failed');
