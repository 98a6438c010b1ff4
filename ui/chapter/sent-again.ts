import { orderAtWork } from '../book/result-wait';
import { readChapterFile } from '../book/writing-file';
import { BACKGROUND, type Invoke } from '../state/request';
import { storedKeys } from '../state/storage';
import { backUpDraft } from './chapter-files';
import { readDraftWait } from './draft-wait';
import { chapterFieldKey } from './stage-inputs';

/**
 * Called when a chat's turn begins. The chapter page may have given up waiting for an order that is now sent again:
 * what the author has written in the chapter since is kept as a copy.
 */
export async function keepBeforeSentAgain(invoke: Invoke, chatId: string): Promise<void> {
  const { running } = await invoke('local-agent:status', undefined, BACKGROUND);
  const workspaceId = running.find(({ id }) => id === chatId)?.workspaceId;
  if (workspaceId === undefined) return;
  const { order } = await orderAtWork(invoke, workspaceId);
  const start = chapterFieldKey(workspaceId, '', 'awaitingDraft');
  for (const chapter of storedKeys(start).map((key) => Number(key.slice(start.length)))) {
    const last = readDraftWait(workspaceId, chapter);
    if (!last?.task || !order.includes(last.task)) continue;
    const draft = await readChapterFile(invoke, workspaceId, last.told ?? last.path);
    await backUpDraft(invoke, workspaceId, chapter, draft ?? '');
  }
}
