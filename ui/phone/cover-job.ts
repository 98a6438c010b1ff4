/** A cover that the author has made from the phone: drawn, looked at there, and taken or given up. */

import { bookCoverPreviewPath } from '../../common/book-files';
import { jobModelRef } from '../../common/jobs/marker';
import type { CoverSize } from '../../common/records/cover';
import { composeCover } from '../cover/cover-compose';
import type { Invoke } from '../state/request';
import { closed, type Job, type PhoneAnswer, type Replies, waiting, written } from './phone-job';
import { latestCommand } from './run-commands';

interface CoverJob {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly annotationId: string;
  readonly job: Job<'book-cover'>;
  readonly replies: Replies;
  readonly progress: (text: string) => void;
  readonly isCancelled: () => boolean;
}

const ENDINGS: Readonly<Record<string, string>> = {
  '【封面】已保存到手机': '已保存到手机并清理封面预览。',
  '【封面】已保存到云空间': '已保存到云空间并清理封面预览。',
};

/** Null when the job was stopped. */
export async function runCoverJob(cover: CoverJob): Promise<PhoneAnswer | null> {
  const { invoke, workspaceId, annotationId, replies, isCancelled } = cover;
  const { first, command, text } = latestCommand(replies);
  if (first) return drawPreview(cover);

  const clear = () =>
    invoke('node:delete', { workspaceId, path: bookCoverPreviewPath(annotationId) }).catch(() => undefined);
  if (command?.cmd === 'confirm') {
    await invoke('book-cover:preview-apply', { workspaceId, annotationId });
    await clear();
    return isCancelled() ? null : written(closed('已设为书籍封面。'));
  }
  const ending = command?.cmd === 'discard' ? '已放弃这次封面预览。' : ENDINGS[text];
  if (ending) {
    await clear();
    return written(closed(ending));
  }
  return waiting('请查看封面预览后选择设为封面或放弃。');
}

async function drawPreview(cover: CoverJob): Promise<PhoneAnswer | null> {
  const { invoke, workspaceId, annotationId, job, progress, isCancelled } = cover;
  progress('正在生成封面插画');
  const { title, author, synopsis, size } = job;
  const request = { workspaceId, model: jobModelRef(job)!, title, synopsis, size: size as CoverSize };
  const art = await invoke('book-cover:generate', request);
  if (isCancelled()) return null;
  const dataUrl = await composeCover(art.dataUrl, title, author);
  if (isCancelled()) return null;
  await invoke('book-cover:preview-save', { workspaceId, annotationId, dataUrl });
  if (isCancelled()) return null;
  return written(waiting('封面预览已生成。请在手机查看后选择设为封面或放弃。'));
}
