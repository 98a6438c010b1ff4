import { halfWidth } from '../../common/text';

/** More entries than this are deleted together only after their number was typed. */
export const BATCH_DELETE_RISK_THRESHOLD = 20;

export const isBatchConfirmed = (count: number, typed: string): boolean =>
  count <= BATCH_DELETE_RISK_THRESHOLD || halfWidth(typed) === String(count);
