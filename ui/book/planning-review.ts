/** The comparison of a chapter's scene plan with what was written, confirmed by the author. */

import { fieldsOf, listOf, textOf } from '../../common/values';

export const REVIEW_STATUS_LABELS = {
  fulfilled: '已兑现',
  advanced: '已推进',
  pending: '仍待兑现',
  changed: '与规划不同',
} as const;
type ReviewStatus = keyof typeof REVIEW_STATUS_LABELS;

/** What became of one expectation. */
export interface PlanningReviewItem {
  readonly expectation: string;
  readonly status: ReviewStatus;
  /** What the chapter really did. */
  readonly actual: string;
  /** Word for word from the chapter. */
  readonly evidence: string;
}

const isStatus = (value: string): value is ReviewStatus => Object.hasOwn(REVIEW_STATUS_LABELS, value);

export const normalizePlanningReviews = (value: unknown): PlanningReviewItem[] =>
  listOf(value).flatMap((item): PlanningReviewItem[] => {
    const raw = fieldsOf(item);
    const status = textOf(raw.status);
    const expectation = textOf(raw.expectation).trim();
    if (!isStatus(status) || expectation === '') return [];
    return [
      { expectation, status, actual: textOf(raw.actual).trim(), evidence: textOf(raw.evidence).trim() },
    ];
  });

const dense = (text: string) => text.replace(/\s+/g, '');

/** Why the author cannot confirm an item; null when it holds. */
export function reviewEvidenceError(
  { status, actual, evidence }: PlanningReviewItem,
  chapterBody: string,
  bodyTruncated = false,
): string | null {
  if (status === 'pending') return bodyTruncated ? '正文已截断，无法判断整章仍待兑现' : null;
  const quote = dense(evidence);
  if (quote === '' || quote.length > 40) return '需要不超过40字的正文短证据';
  if (!dense(chapterBody).includes(quote)) return '短证据没有在本章正文中找到';
  return actual.trim() === '' ? '需要写明实际变化' : null;
}

export interface CheckedReview {
  readonly items: readonly PlanningReviewItem[];
  readonly errors: readonly string[];
}

/** The chosen items that hold, and what is wrong with the others. */
export function selectedPlanningReview(
  { planningReview }: { readonly planningReview: readonly PlanningReviewItem[] },
  indices: Iterable<number>,
  chapterBody: string,
  bodyTruncated = false,
): CheckedReview {
  const items: PlanningReviewItem[] = [];
  const errors: string[] = [];
  for (const index of indices) {
    const item = planningReview[index];
    const error = item && reviewEvidenceError(item, chapterBody, bodyTruncated);
    if (!item) errors.push(`复盘第 ${index + 1} 项不存在`);
    else if (error) errors.push(`复盘第 ${index + 1} 项：${error}`);
    else items.push(item);
  }
  return { items, errors };
}

/** The block of the chapter's summary that carries the confirmed items. */
export function renderPlanningReview(items: readonly PlanningReviewItem[]): string {
  if (items.length === 0) return '';
  const lines = items.map(({ status, expectation, actual, evidence }) => {
    const parts = [expectation, actual, evidence && `证据：${evidence}`].filter(Boolean);
    return `- 【${REVIEW_STATUS_LABELS[status]}】${parts.join(' · ').replace(/[\r\n]+/g, ' ')}`;
  });
  return ['## 期待复盘（作者已确认，属于叙事分析）', ...lines].join('\n');
}
