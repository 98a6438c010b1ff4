/** The words for the states of a run. */

import { type ShortJob, type ShortRun, seedChoosing } from './run-model';

export const STATE_LABEL: Readonly<Record<ShortRun['state'], string>> = {
  running: '写作中',
  review: '等你确认',
  paused: '已暂停',
  done: '已完成',
};

export const STATE_TONE = { running: 'accent', review: 'warn', paused: 'danger', done: 'ok' } as const;

const JOB_STATUS: Readonly<Record<ShortJob['status'], string>> = {
  pending: '等待',
  running: '进行中',
  done: '完成',
  skipped: '跳过',
};

/** A step that was begun is not under way while its run stands still. */
export const jobStatusOf = ({ state }: ShortRun, { status }: ShortJob): string =>
  status === 'running' && state === 'paused' ? STATE_LABEL.paused : JOB_STATUS[status];

/** What the author does with a story next. */
export function actionOf(run: ShortRun | undefined): string {
  switch (run?.state) {
    case undefined:
      return '开始写';
    case 'review':
      return seedChoosing(run!) ? '挑选题' : '确认创作卡';
    case 'running':
      return '看进度';
    case 'paused':
      return '继续';
    default:
      return '看成稿';
  }
}
