/** Has the assistant invent a topic and a synopsis for an author who has none. */

import { head } from '../../common/text';
import { SYNOPSIS_DRAFT_PATH } from '../book/layout';
import { applyTemplate } from '../library/prompt-units';
import { SYNOPSIS_MAX_CHARS, SYNOPSIS_MIN_CHARS } from '../library/synopsis-prompts';

export const OC_SYNOPSIS_WAIT = 'oc-synopsis';

interface SynopsisAssist {
  readonly title: string;
  readonly genreHint?: string;
  readonly extra?: string;
  /** The wording that the book chose instead of the built-in one. */
  readonly variantBody?: string | null;
}

function hintLine({ genreHint = '', extra = '' }: SynopsisAssist): string {
  const hints = [genreHint, extra].map((hint) => hint.trim()).filter(Boolean);
  return hints.length > 0
    ? `作者目前的倾向（供参考，不是限定）：${hints.join('；')}。`
    : '作者目前没有任何倾向，完全由你判断读者市场上还有空间的方向。';
}

export function buildSynopsisAssistPrompt(task: SynopsisAssist): string {
  const { title, variantBody } = task;
  const hints = hintLine(task);
  if (variantBody?.trim()) {
    return applyTemplate(variantBody, {
      title,
      hints,
      draftPath: SYNOPSIS_DRAFT_PATH,
      minChars: String(SYNOPSIS_MIN_CHARS),
      maxChars: String(SYNOPSIS_MAX_CHARS),
    });
  }
  return [
    `# 任务：给《${title}》选一个题材方向，写一份简介草稿`,
    '',
    '作者还没想好写什么，把选题交给你——这不是帮她/他代写全书，只是帮她/他迈过「不知道写什么」这一步。',
    hints,
    '',
    '## 要求',
    '1. 自己原创一个选题：给出题材、主角处境、核心冲突、最大的爽点或悬念；不要照搬任何已出版/已连载作品的设定或情节。',
    '2. 把这个选题写成一段 30–1000 字的简介正文——像书籍封底文案，能让读者一眼知道这本书讲什么、为什么好看。',
    `3. 只把这段简介正文写入 \`${SYNOPSIS_DRAFT_PATH}\`（覆盖原文件）：不要加标题、不要加编号、不要加「简介：」之类的前缀，直接是正文——作者会原样读回这段文字去填简介框。`,
    '4. 不要改动其他任何文件；这只是草稿，不代表立项，作者读回后会自己再改一遍才正式使用。',
    '',
    '完成后回复一句话告诉作者你选的方向是什么、为什么这么选。',
  ].join('\n');
}

export const parseSynopsisDraft = (text: string): string => head(text.trim(), SYNOPSIS_MAX_CHARS);
