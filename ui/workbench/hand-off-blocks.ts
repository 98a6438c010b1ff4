/** Why a stage cannot be handed to the assistant now. */

import type { FlowState } from '../chapter/flow-state';

interface Situation extends Pick<FlowState, 'packBusy' | 'probeBusy' | 'probeError' | 'pendingOriginal'> {
  readonly hostedByMe: boolean;
  readonly inCloud: boolean;
  /** The editor holds text that the file does not. */
  readonly saveFirst: boolean;
}

/** Empty texts where nothing stands in the way. */
export function handOffBlocks(now: Situation): { readonly write: string; readonly audit: string } {
  const shared = !now.hostedByMe
    ? now.inCloud
      ? '云空间的书还不能在这一页交给云端助手'
      : '这本书不在这台电脑上'
    : now.saveFirst
      ? '先保存正文'
      : now.packBusy
        ? '正在组装写作包…'
        : '';
  const ofDraft = now.probeBusy
    ? '正在读取本章…'
    : now.probeError
      ? '本章读取失败，先点右上角刷新'
      : now.pendingOriginal
        ? '先重试保存助手原稿'
        : '';
  return { write: shared || ofDraft, audit: shared };
}
