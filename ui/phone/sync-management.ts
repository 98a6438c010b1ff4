/** The phone looks after the catalogue of a book that this computer hosts. Its page is drawn from the answers alone. */

import { markerText } from '../../common/jobs/marker';
import type { ManifestResult, SkippedEntry, SyncStatusSnapshot } from '../../common/records/sync';
import type { Fields } from '../../common/values';
import type { Invoke } from '../state/request';
import { closed, commandOf, type PhoneAnswer, type Replies, waiting } from './phone-job';
import { latestCommand } from './run-commands';

const PAGE_SIZE = 30;
const LABEL = '【目录管理】';
const UPDATED = '目录状态已更新。';

/** What the phone draws its page from. */
interface SyncMarker {
  readonly status: SyncStatusSnapshot;
  readonly skipped: readonly SkippedEntry[];
  readonly total: number;
  /** From 0. */
  readonly page: number;
  readonly pageSize: number;
  /** Only after a comparison with the service. */
  readonly manifest?: ManifestResult;
}

interface Done {
  readonly said: string;
  readonly manifest?: ManifestResult;
}

/**
 * Does the one action and returns the sentence for the phone. It does not report the new state,
 * which runPhoneSync reads afterwards; any failure throws and leaves the turn without a page.
 */
async function carryOut(invoke: Invoke, workspaceId: string, { action, path }: Fields): Promise<Done> {
  const book = { workspaceId };
  switch (action) {
    case 'pause':
      await invoke('sync:pause', book);
      return { said: '已暂停目录上报。' };
    case 'resume':
      await invoke('sync:resume', book);
      return { said: '已恢复目录上报。' };
    case 'scan':
      await invoke('sync:force-scan', book);
      return { said: '已重新扫描本地文件夹。' };
    case 'retry':
      await invoke('sync:retry-all', book);
      return { said: '已重试失败项。' };
    case 'manifest': {
      const { onlyLocal, onlyServer, diff } = await invoke('sync:manifest-check', book);
      return { said: '目录核对完毕。', manifest: { onlyLocal, onlyServer, diff } };
    }
    case 'confirm-deletes': {
      const { confirmed } = await invoke('sync:confirm-deletes', book);
      return { said: `已确认 ${confirmed} 项删除。` };
    }
    case 'ignore': {
      // The path comes from the phone's page, which may be out of date. It is looked up in the
      // current list, and only a path found there is sent on to be ignored.
      const entry = (await invoke('sync:skipped-list', book)).find((skipped) => skipped.path === path);
      if (!entry) throw new Error('文件不在待处理列表中，请刷新。');
      await invoke('sync:skipped-ignore', { workspaceId, path: entry.path });
      return { said: '已忽略该项。' };
    }
    // Nothing to do here: both only need the page drawn again, and runPhoneSync does that after
    // each action.
    case 'refresh':
    case 'page':
      return { said: UPDATED };
    default:
      throw new Error('无法识别目录操作。');
  }
}

/**
 * A missing page, a fraction or a number sent as text becomes 0, and so does a negative one. The
 * upper end is limited later, when the length of the list is known.
 */
const pageOf = ({ page }: Fields): number => (Number.isInteger(page) ? Math.max(0, page as number) : 0);

export async function runPhoneSync(
  invoke: Invoke,
  workspaceId: string,
  replies: Replies,
): Promise<PhoneAnswer> {
  const { first, command, text } = latestCommand(replies);
  if (command?.cmd === 'discard') return closed('已关闭目录管理。');
  // The first turn has no command to read, so it is treated as a refresh.
  const asked = first ? { action: 'refresh' } : commandOf(text, LABEL, '请在手机目录管理页面操作。');
  // Must be finished before the two reads below, or the page would show the state from before the
  // action.
  const { said, manifest } = await carryOut(invoke, workspaceId, asked);

  const [status, all] = await Promise.all([
    invoke('sync:status', { workspaceId }),
    invoke('sync:skipped-list', { workspaceId }),
  ]);
  // With 61 entries this is ceil(61 / 30) - 1 = 2. An empty list would give -1, so it is raised to
  // 0.
  const lastPage = Math.max(0, Math.ceil(all.length / PAGE_SIZE) - 1);
  // Ignoring the last entry of the last page can leave the asked page past the end; the phone then
  // gets the one before.
  const page = Math.min(pageOf(asked), lastPage);
  const marker: SyncMarker = {
    status,
    skipped: all.slice(page * PAGE_SIZE, (page + 1) * PAGE_SIZE),
    total: all.length,
    page,
    pageSize: PAGE_SIZE,
    ...(manifest ? { manifest } : {}),
  };
  return waiting(`${said}\n${markerText('sync', marker)}`);
}
