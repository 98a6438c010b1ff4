/** The phone's chapter page: each reply changes one thing, and gets the whole chapter as it is then. */

import { fieldsOf } from '../../common/values';
import type { BookProfile } from '../book/book-profile';
import { listMyGenes } from '../chapter/digests';
import { BACKGROUND, type Invoke } from '../state/request';
import { carryOut } from './chapter-commands';
import { chapterSnapshot } from './chapter-snapshot';
import { readPhoneChapterExclusions } from './exclusions';
import { phoneChapterPath } from './phone-files';
import {
  closed,
  commandOf,
  type PhoneAnswer,
  type Replies,
  readJson,
  waiting,
  writeJson,
  written,
} from './phone-job';
import { latestCommand } from './run-commands';

export async function runPhoneChapterWorkbench(
  invoke: Invoke,
  workspaceId: string,
  chapter: number,
  annotationId: string,
  replies: Replies,
  profile: BookProfile,
): Promise<PhoneAnswer> {
  const path = phoneChapterPath(annotationId);
  const { first, command: said, text } = latestCommand(replies);
  if (said?.cmd === 'discard') return closed('已关闭本次逐章写作，已保存的内容保留。');
  const command = first ? null : commandOf(text, '【逐章写作】', '请在手机逐章写作页面操作');
  const [genes, library] = await Promise.all([
    listMyGenes(invoke),
    invoke('skills:list', undefined, BACKGROUND),
  ]);
  const skills = library.items.filter(({ enabled }) => enabled);
  if (command) {
    // Without it the phone has shown nothing yet.
    const shown = fieldsOf(await readJson(invoke, workspaceId, path).catch(() => null));
    await carryOut({ invoke, workspaceId, chapter, profile, genes, skills, shown }, command);
  }

  const snapshot = await chapterSnapshot({
    invoke,
    workspaceId,
    chapter,
    genes,
    skills,
    excluded: readPhoneChapterExclusions(workspaceId, chapter),
    withPrompt: command?.action === 'preview-prompt',
  });
  await writeJson(invoke, workspaceId, path, snapshot);
  return written(waiting('逐章写作已更新，可在手机查看本章意图、规划、写作包与自检。'));
}
