import type { ReviewStatus } from '../../common/records/node';

export const REVIEW_STATES: readonly { readonly value: ReviewStatus; readonly label: string }[] = [
  { value: 'draft', label: '🏷️ 草稿' },
  { value: 'in_review', label: '🔍️ 提交评审' },
  { value: 'changes_requested', label: '✏ 需修改' },
  { value: 'approved', label: '✅ 通过' },
  { value: 'archived', label: '📦 归档' },
];
