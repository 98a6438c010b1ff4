/** The reference knowledge that the steps before the writing take along. */

import { head } from '../../common/text';
import { partitionKnowledge } from '../chapter/digests';
import type { Invoke } from '../state/request';
import { MOST_KNOWLEDGE_ENTRIES, type ShortRun } from './run-model';

const SHORT_KNOWLEDGE_BUDGET = 6000;

const ENTRY_LENGTH = 4000;
const CHOSEN_LENGTH = 9000;
const CANON_LENGTH = 4000;
const REFERENCE_LENGTH = 3000;

export function shortKnowledgeBlock(knowledge: string): string {
  const text = head(knowledge.trim(), SHORT_KNOWLEDGE_BUDGET);
  if (!text) return '';
  return [
    '',
    '## 本步挂载的参考知识（作者选定 / 默认召回）',
    '这些是方法与观察，拿来参考；不是本书的设定，也不必照抄。',
    text,
  ].join('\n');
}

function queryOf({ title, idea, channelName, genreName, tagNames }: ShortRun, step: string): string {
  const category = [channelName, genreName, ...tagNames];
  const parts =
    step === 'seed'
      ? [...category, '番茄短故事 选题 热门题材 创作方法']
      : [title, idea, ...category, '番茄短故事 创作方法 细纲 写法'];
  return parts.filter(Boolean).join(' ');
}

async function chosenEntries(invoke: Invoke, ids: readonly string[]): Promise<string> {
  const texts: string[] = [];
  for (const id of ids.slice(0, MOST_KNOWLEDGE_ENTRIES)) {
    const entry = await invoke('knowledge:entry-get', { id }).catch(() => null);
    const content = entry?.content?.trim();
    if (!entry || !content) continue;
    const { baseName } = entry as { readonly baseName?: string };
    const label = baseName || entry.category || '条目';
    texts.push(`【知识·${label}】${entry.title}\n${head(content, ENTRY_LENGTH)}`);
  }
  return head(texts.join('\n\n'), CHOSEN_LENGTH);
}

/** Never fails: a story can be planned without it. */
export async function resolveStepKnowledge(
  { invoke }: { readonly invoke: Invoke },
  workspaceId: string,
  run: ShortRun,
  step: string,
): Promise<string> {
  const { off, entryIds } = run.knowledge;
  if (off) return '';
  try {
    if (entryIds) return await chosenEntries(invoke, entryIds);
    const query = { workspaceId, query: queryOf(run, step), stage: 'plan' };
    const found = partitionKnowledge(await invoke('knowledge:inject-preview', query));
    const parts = [head(found.canonText, CANON_LENGTH), head(found.referenceText, REFERENCE_LENGTH)];
    return parts.filter(Boolean).join('\n\n');
  } catch {
    return '';
  }
}
