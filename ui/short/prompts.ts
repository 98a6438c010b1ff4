/** The prompts of a short story: one turn of an assistant each, with one result file. */

import { head } from '../../common/text';
import { cutEnding } from '../chapter/story-context';
import { countWords } from '../chapter/text-units';
import type { ShortCard, ShortIssue } from './documents';
import { shortKnowledgeBlock } from './knowledge';
import {
  type AuthorWishes,
  block,
  fenceJson,
  jsonFence,
  optional,
  taxonomyBlock,
  wishesBlock,
} from './prompt-blocks';
import { AUDIT_CHECKS, CANDIDATE_RULES, CARD_DEMANDS, REVISION_RULES, SURVEY } from './prompt-lists';
import { SHORT_OUTLINE_RULES, SHORT_WRITING_RULES } from './prompt-rules';
import { auditShape, cardShape, revisionShape, seedShape } from './prompt-shapes';
import type { SectionText } from './section-text';
import { loadShortBooks } from './short-books';
import type { ShortCategory, ShortTaxonomyChoice } from './taxonomy';

/**
 * `targetWords` is for the whole story and `sectionWords` for one section. The prompts print all
 * three numbers as given and don't check that they agree.
 */
interface Lengths {
  readonly targetWords: number;
  readonly sectionCount: number;
  readonly sectionWords: number;
}

/**
 * Shared by the topic and card prompts, whose result is a JSON file. The section prompt has its
 * own wording, because its result is prose.
 */
const FILE_IS_ENOUGH = '写完后不要再输出一遍 JSON，也不用总结；文件写对就算完成。';
/**
 * Applied both when the stories are gathered and when the prompt is built, so a caller with a
 * longer list of its own is held to it too. The first twelve count, which makes the order of the
 * list matter.
 */
const MOST_WRITTEN = 12;

interface WrittenShort {
  readonly title: string;
  readonly genreName?: string;
  readonly idea?: string;
}

/** The author's other stories, which no new topic is to repeat. */
export const writtenShorts = (workspaceId: string): WrittenShort[] =>
  loadShortBooks()
    .filter((book) => book.workspaceId !== workspaceId)
    .slice(0, MOST_WRITTEN)
    .map(({ title, genreName, idea }) => ({ title, ...(genreName && { genreName }), ...(idea && { idea }) }));

/**
 * For `taxonomy` and `categories`, null and undefined mean the same: no choice made, no list to
 * show. `written` and `knowledge` must be passed but may be empty.
 */
interface SeedPromptInput extends Lengths {
  readonly taxonomy?: ShortTaxonomyChoice | null;
  readonly categories?: readonly ShortCategory[] | null;
  readonly title?: string;
  readonly extra?: string;
  readonly retryNote?: string;
  readonly written: readonly WrittenShort[];
  readonly knowledge: string;
  readonly resultPath: string;
}

/**
 * Stands in when no genre is chosen, so the assistant is told that it is free to choose and has to
 * name the genre of each candidate.
 */
const ANY_GENRE = '- 题材：不限（候选各自标明题材）';

/**
 * Unlike `taxonomyBlock`, this always returns a genre line, so its block is never empty. The hint
 * goes in brackets behind the genre (`- 题材：年代（旧时）`) and is dropped when there is no genre.
 */
function preferenceLines(taxonomy: ShortTaxonomyChoice | null | undefined): string[] {
  const { channelName, genreName, genreHint, tagNames = [] } = taxonomy ?? {};
  return [
    ...(channelName ? [`- 频道：${channelName}`] : []),
    genreName ? `- 题材：${genreName}${genreHint ? `（${genreHint}）` : ''}` : ANY_GENRE,
    ...(tagNames.length > 0 ? [`- 标签：${tagNames.join('、')}`] : []),
  ];
}

/**
 * Indented and without a number, because it is placed under the first candidate rule as a
 * continuation. A number here would upset the numbering of the rules after it.
 */
const categoryRule = (isChosen: boolean) =>
  `   每个候选的 genreName 用上面官方分类表里的分类名${
    isChosen ? '（作者已选题材就都写那个分类）' : '，不同候选尽量覆盖不同分类'
  }；并守住分类的边界——释义里写明的限定（视角、背景、主线是否感情线、情绪基调、明确排除的元素）都不许违反，例如「女性成长」不写复仇打脸虐渣、「都市日常」主线不写感情线。`;

/**
 * Collects lines in reading order and joins them at the end; conditional parts are spread as
 * lists, so what is absent leaves no trace. The knowledge is the exception: it is a single string,
 * and an empty one still leaves an empty line. The rules speak of the categories "above", so the
 * category block has to stay before them.
 */
export function buildSeedPrompt(input: SeedPromptInput): string {
  const { sectionCount, targetWords, sectionWords, taxonomy, categories, written } = input;
  // The first rule is taken off so that the category rule can be slipped in right behind it.
  const [firstRule, ...otherRules] = CANDIDATE_RULES;
  // False for null, undefined and an empty list alike. The `!` on `categories` further down relies
  // on this check.
  const hasCategories = Boolean(categories?.length);
  return [
    `你是写番茄短故事的选题策划，也是一个带工具的助手（${sectionCount} 节、约 ${targetWords} 字、每节约 ${sectionWords} 字的一次读完体量）。`,
    '作者还没有故事想法：先调研当下的市场，再出候选选题，等作者挑一个再往下走。',
    ...block('怎么调研（先查再定，不许凭记忆拍脑袋）', ...SURVEY),
    ...block('作者的偏好', ...preferenceLines(taxonomy)),
    ...(hasCategories
      ? block(
          '平台官方分类（每个候选的 genreName 必须从这些分类里选，并守住每类的边界）',
          ...categories!.map(({ name, channelName, note }) => `- ${name}（${channelName}）：${note}`),
        )
      : []),
    ...optional(
      '作者暂定的书名',
      input.title,
      '至少一个候选围绕这个书名的意思来设计故事；其余候选可以另起方向。',
    ),
    ...optional('作者补充要求', input.extra),
    ...(written.length > 0
      ? block(
          '作者已经写过的短篇（选题不得与它们撞主题）',
          ...written
            .slice(0, MOST_WRITTEN)
            .map(
              ({ title, genreName, idea }) =>
                `- 《${title}》${genreName ? `（${genreName}）` : ''}${idea ? `：${head(idea, 80)}` : ''}`,
            ),
          '同题材可以再写，但至少换掉：职业、关系、核心物件、场景、时间结构其中一项，并避开相近的一句话冲突。',
        )
      : []),
    ...optional('上一轮的问题（这次必须改掉）', input.retryNote),
    shortKnowledgeBlock(input.knowledge),
    ...block(
      '出候选的铁律',
      firstRule!,
      ...(hasCategories ? [categoryRule(Boolean(taxonomy?.genreName))] : []),
      ...otherRules,
    ),
    ...block(
      '输出',
      `只输出一个 JSON 对象，写进工作区文件 \`${input.resultPath}\`。不要 Markdown 代码围栏、不要注释、不要解释。`,
      '格式示例（值只是占位，按调研和候选写）：',
      ...jsonFence(seedShape()),
      FILE_IS_ENOUGH,
    ),
  ].join('\n');
}

/**
 * What the first card and its repair have in common. The note and the extra wishes are sent again
 * with a repair, so that a rewrite doesn't lose them.
 */
interface CardOrder extends Lengths {
  readonly idea: string;
  /** What the author said of the card before. */
  readonly note?: string;
  readonly extra?: string;
  readonly resultPath: string;
}

/**
 * `previous` has to be passed even for a first card, but it reaches the prompt only together with
 * a note.
 */
interface CardPromptInput extends CardOrder {
  readonly title: string;
  readonly taxonomy?: ShortTaxonomyChoice | null;
  readonly knowledge: string;
  /** The card that the note is about. */
  readonly previous: string;
}

/**
 * The earlier card is quoted only when there is a note about it: with a blank note the condition
 * yields an empty text, and `optional` drops the block. So a card made afresh is not steered by
 * the old one. The section count is stated in the demands, repeated in the output rules and shown
 * in the example; all three come from the same `sectionCount`.
 */
export function buildCardPrompt(input: CardPromptInput): string {
  const { targetWords, sectionCount, sectionWords } = input;
  return [
    '你是写番茄短故事的作者。请根据下面的故事想法，写一份可以直接开写的「创作卡」。',
    ...block('作者给的故事想法', input.idea.trim()),
    ...optional('作者暂定的书名（可以改得更好）', input.title),
    ...optional('上一版创作卡（在它上面改，意见没有提到的保持不变）', input.note?.trim() && input.previous),
    ...optional('作者对上一版创作卡的意见（这次必须照做）', input.note),
    ...optional('作者补充要求', input.extra),
    ...block(
      '硬要求',
      `- 总字数约 ${targetWords} 字，正好 ${sectionCount} 节，每节约 ${sectionWords} 字（±15%）。`,
      ...CARD_DEMANDS,
    ),
    ...taxonomyBlock(input.taxonomy),
    ...block('结构要求（细纲模板）', SHORT_OUTLINE_RULES),
    shortKnowledgeBlock(input.knowledge),
    ...block('写作方法', SHORT_WRITING_RULES),
    ...block(
      '输出',
      `只输出一个 JSON 对象，写进工作区文件 \`${input.resultPath}\`。不要 Markdown 代码围栏、不要注释、不要在文件里写任何解释。`,
      `字段必须齐全，sections 必须正好 ${sectionCount} 项，n 从 1 连续编号。`,
    ),
    '',
    '格式示例（值只是占位，按故事写）：',
    ...jsonFence(cardShape(sectionCount)),
    '',
    FILE_IS_ENOUGH,
  ].join('\n');
}

/**
 * `previous` is the raw text of the file, not a parsed card, because it is the text that did not
 * pass the check.
 */
interface CardRepairInput extends CardOrder {
  /** The check that the card did not pass. */
  readonly error: string;
  readonly previous: string;
}

/**
 * The most characters quoted from an earlier attempt, both for a card that failed its check and
 * for the draft of a section.
 */
const QUOTED = 4000;

/**
 * Asks for the whole card again instead of a patch, while the idea, note and wishes are repeated
 * to hold the story fixed. The failed text is trimmed before it is cut, so blank space at its
 * start uses up none of the 4000 characters, and an empty file is named as such inside the fence.
 * The genre and the writing methods are not repeated here.
 */
export const buildCardRepairPrompt = (input: CardRepairInput): string =>
  [
    `你上一轮写进 \`${input.resultPath}\` 的创作卡没有通过格式检查。`,
    ...block('检查结果', input.error),
    ...block('原来的故事想法（故事不能变）', input.idea.trim()),
    ...optional('作者对创作卡的意见（照做）', input.note),
    ...optional('作者补充要求', input.extra),
    ...block(
      '上一轮的内容（可能不完整）',
      '```',
      head(input.previous.trim(), QUOTED) || '（文件是空的）',
      '```',
    ),
    ...block(
      '这次的要求',
      `整份重写，仍然是同一个故事。总字数约 ${input.targetWords} 字，正好 ${input.sectionCount} 节（每节约 ${input.sectionWords} 字）。`,
      '只输出一个 JSON 对象，写进同一个文件；不要代码围栏、不要注释、不要解释。',
      '必须严格满足下面的结构和字段：',
      ...jsonFence(cardShape(input.sectionCount)),
    ),
  ].join('\n');

/**
 * `section` is the number `n` of a section on the card, counted from 1, not a position in the
 * list.
 */
interface SectionPromptInput {
  readonly card: ShortCard;
  readonly wishes: AuthorWishes;
  readonly section: number;
  readonly sectionWords: number;
  readonly resultPath: string;
  /** All that is written, in order. */
  readonly written: readonly SectionText[];
  /**
   * Given by the caller, not looked up on the card. Its heading is numbered `n + 1`, so it must be
   * the section directly after this one; without it the block is left out, as suits the last
   * section.
   */
  readonly nextBeat?: { readonly title: string; readonly beat: string };
  /**
   * Only the first 4000 characters of it are shown.
   */
  readonly previousDraft?: string;
  readonly note?: string;
  /**
   * The check that the last attempt failed, kept apart from `note`, which holds the author's own
   * words on the rewrite.
   */
  readonly retryNote?: string;
  readonly taxonomy?: ShortTaxonomyChoice | null;
}

/**
 * A budget in characters for all earlier sections together, counted on their trimmed text.
 */
const MOST_EARLIER = 12_000;

/** The sections right before one, each of them whole. */
function earlierSections(written: readonly SectionText[], n: number): SectionText[] {
  const earlier: SectionText[] = [];
  // With sections of 5000 characters the room goes from 12000 to 7000 to 2000, and the third one
  // back would make it negative, so two are taken.
  let room = MOST_EARLIER;
  // Walks from the nearest section back, as that one matters most for what comes next. `filter`
  // has already made a new list, so `reverse` doesn't disturb the caller's order. The walk trusts
  // that `written` is sorted by `n`.
  for (const section of written.filter((one) => one.n < n && one.text.trim() !== '').reverse()) {
    room -= section.text.trim().length;
    // Stops at the first section that doesn't fit instead of trying shorter ones further back, so
    // no section is skipped for its length with an older one kept. If the nearest is itself over
    // the limit, the result is empty.
    if (room < 0) break;
    // Added at the front, which turns the backward walk into story order again.
    earlier.unshift(section);
  }
  return earlier;
}

/**
 * Puts the card first as the source of facts, then the wishes, the task itself and the text around
 * it. The word range is 70% to 130% of the target: 1200 words allow 840 to 1560.
 */
export function buildSectionPrompt(input: SectionPromptInput): string {
  const { card, section: n, sectionWords, nextBeat } = input;
  const section = card.sections.find((one) => one.n === n);
  // Thrown before any text is built, so a number that is not on the card can't lead to a prompt
  // without a task.
  if (!section) throw new Error(`创作卡里没有第 ${n} 节`);
  // Taken from the section directly before, apart from `earlierSections`, so there is an ending to
  // go on from even when that section was too long to be quoted whole. For the first section, or
  // after a blank one, it is empty and the prompt asks for an opening instead.
  const ending = cutEnding(input.written.find((one) => one.n === n - 1)?.text ?? '');
  const earlier = earlierSections(input.written, n);
  return [
    `你是写番茄短故事的作者。现在写《${card.title}》的第 ${n} 节正文。`,
    ...block('全书创作卡（事实以此为准）', ...fenceJson(card)),
    ...wishesBlock(input.wishes),
    ...block(
      `这一节：第 ${n} 节 · ${section.title}`,
      `- 必须发生：${section.beat}`,
      `- 节末钩子：${section.hook}`,
      `- 目标字数：约 ${sectionWords} 字（不要少于 ${Math.round(sectionWords * 0.7)} 字，不要超过 ${Math.round(sectionWords * 1.3)} 字）`,
    ),
    ...(earlier.length > 0
      ? block(
          '前面已经写好的正文（细节以它为准，不要与它矛盾）',
          ...earlier.map((one) => `### 第 ${one.n} 节 · ${one.title}\n${one.text.trim()}`),
        )
      : []),
    ...(ending
      ? block('上一节的结尾（从这里接着写，不要复述）', ending)
      : block('这是第一节：开篇三行内进冲突')),
    ...(nextBeat
      ? block('下一节会写（这一节不要抢它的内容）', `第 ${n + 1} 节 · ${nextBeat.title}：${nextBeat.beat}`)
      : []),
    ...optional(
      '这一节现有的草稿（作者要求重写，可以保留其中好的细节）',
      input.previousDraft?.trim().slice(0, QUOTED),
    ),
    ...optional('作者对这次重写的意见（优先照做）', input.note),
    ...optional('上一次没有通过检查', input.retryNote),
    ...taxonomyBlock(input.taxonomy),
    ...block('写法', SHORT_WRITING_RULES),
    ...block(
      '输出',
      `只写这一节的正文，写进工作区文件 \`${input.resultPath}\`。`,
      '不要写「第 N 节」或任何小标题，不要写书名、简介、作者按、自检说明；不要用 Markdown 标题。',
      '正文要完整：从接上上一节开始，到把这一节的钩子落下来为止；不要替下一节收尾。',
      '写完后不要再把正文贴一遍，也不用总结；文件写对就算完成。',
    ),
  ].join('\n');
}

/**
 * A `retryNote` here means that the JSON of the last audit was rejected, not that the story has to
 * change.
 */
interface AuditPromptInput {
  readonly card: ShortCard;
  readonly wishes: AuthorWishes;
  readonly sections: readonly SectionText[];
  readonly targetWords: number;
  readonly sectionWords: number;
  readonly resultPath: string;
  readonly retryNote?: string;
}

/**
 * Shows every section whole, without the limit that section prompts have, because the audit has to
 * quote its evidence from the text. The card comes first so that the prose can be held against it.
 */
export function buildAuditPrompt(input: AuditPromptInput): string {
  const { card, sections, targetWords, sectionWords } = input;
  // Counted from the text itself, so that the heading sets the real length beside the target.
  // Without sections it is 0.
  const total = sections.reduce((sum, { text }) => sum + countWords(text), 0);
  // Trimmed here because this part is not built with `optional`: it needs an empty line after it
  // as well. A blank note leaves the part out.
  const retryNote = input.retryNote?.trim();
  return [
    `你是短篇编辑。请对《${card.title}》做一次全篇自检，只报**有原文证据**的问题。`,
    ...block('创作卡', ...fenceJson(card)),
    ...wishesBlock(input.wishes),
    ...block(
      `正文（共 ${sections.length} 节，约 ${total} 字；目标 ${targetWords} 字，每节约 ${sectionWords} 字）`,
    ),
    ...sections.flatMap(({ n, title, text }) => ['', `### 第 ${n} 节 · ${title}`, text.trim()]),
    '',
    ...(retryNote
      ? ['## 上一轮自检 JSON 不合格', retryNote, '这次只输出合格的 JSON，正文一个字都不要改。', '']
      : []),
    '## 检查项',
    ...AUDIT_CHECKS,
    ...block(
      '分级',
      '- blocker：读者会因此看不懂 / 出戏 / 觉得烂尾，必须改。',
      '- major：明显削弱效果，但不影响读懂。',
      '- minor：措辞、节奏上的小问题。',
      '没有问题就给 pass，不要为了凑数硬挑；最多列 8 条，按严重程度排序。',
    ),
    ...block(
      '输出',
      `只输出一个 JSON 对象，写进工作区文件 \`${input.resultPath}\`。不要代码围栏、不要注释、不要改正文。`,
      '格式：',
      ...jsonFence(auditShape()),
      'section 写问题所在的节号；全篇性问题写 0。evidence 必须是正文里真实存在的文字或事实，不许编。',
    ),
  ].join('\n');
}

/**
 * `sectionPaths` is keyed by section number and needs an entry for each section passed, since the
 * heading with the path tells the assistant which file to edit.
 */
interface RevisePromptInput {
  readonly card: ShortCard;
  readonly wishes: AuthorWishes;
  readonly issues: readonly ShortIssue[];
  readonly sections: readonly SectionText[];
  readonly sectionPaths: ReadonlyMap<number, string>;
  readonly resultPath: string;
  readonly retryNote?: string;
}

/**
 * Section 0 is the whole story, as the audit prompt lays down. The evidence and suggestion are
 * indented to stay part of their list item; the issue's dimension is not shown.
 */
const issueLines = ({ id, severity, section, title, evidence, suggestion }: ShortIssue): string[] => [
  `- ${id}（${severity} · ${section === 0 ? '全篇' : `第 ${section} 节`}）${title}`,
  `  证据：${evidence}`,
  `  建议：${suggestion}`,
];

/**
 * Asks for two kinds of output: changes in the section files themselves, and a JSON record of them
 * at `resultPath`. The issues are listed in the order given although the heading calls it one of
 * priority, so the caller has to sort them. With no issues the prompt still has a task: leave the
 * prose alone and write both lists empty.
 */
export const buildRevisePrompt = (input: RevisePromptInput): string =>
  [
    '你是短篇修订编辑。请只修下面列出的这几处问题，其余内容一个字都不要动。',
    ...block('创作卡', ...fenceJson(input.card)),
    ...wishesBlock(input.wishes),
    ...block(
      '要修的问题（按优先级）',
      ...(input.issues.length > 0
        ? input.issues.flatMap(issueLines)
        : ['（没有需要修的问题：两个数组都写空，正文不要动）']),
    ),
    ...optional('上一轮修订没有通过检查', input.retryNote, '这次把正文改到位，并写一份合格的修订记录。'),
    ...block('正文与文件路径'),
    ...input.sections.flatMap(({ n, title, text }) => [
      '',
      `### 第 ${n} 节 · ${title}（文件：\`${input.sectionPaths.get(n) ?? ''}\`）`,
      text.trim(),
    ]),
    ...block('修订规则', ...REVISION_RULES),
    ...block(
      '输出',
      `改完正文后，另外写一个 JSON 到 \`${input.resultPath}\`，记录你实际做了什么。不要代码围栏、不要注释。`,
      ...jsonFence(revisionShape()),
      '只把真改过的写进 fixed；没改的、改不动的写进 skipped。',
    ),
  ].join('\n');
