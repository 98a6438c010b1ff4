/** The order for a batch of short-story topics. */

import type { ShortTaxonomy } from '../../common/records/library';
import { head } from '../../common/text';
import { block, shortTrendPromptBlock } from './prompt-blocks';
import type { ShortRadarCandidate } from './radar';
import { SHORT_DEFAULT_TARGET_WORDS, shortSectionCount, shortSectionWords } from './run-model';
import { genresForChannel, type ShortTrend } from './taxonomy';

/**
 * The names are for the wording of the prompt, while `channelId` selects which genres are listed.
 * Empty texts mean that the author has no preference.
 */
export interface ShortRadarInput {
  readonly channelId: string;
  readonly channelName: string;
  readonly genreId: string;
  readonly genreName: string;
  readonly emotion: string;
  readonly targetWords: number;
  readonly reader: string;
  readonly avoid: string;
  readonly material: string;
  readonly allowWeb: boolean;
  readonly count: number;
}

/**
 * The empty `channelId` leaves the genres of all channels on offer. `count` serves a second time
 * as the fallback when a given count is no usable number.
 */
export const DEFAULT_SHORT_RADAR_INPUT: ShortRadarInput = {
  channelId: '',
  channelName: '',
  genreId: '',
  genreName: '',
  emotion: '',
  targetWords: SHORT_DEFAULT_TARGET_WORDS,
  reader: '',
  avoid: '',
  material: '',
  allowWeb: false,
  count: 5,
};

/**
 * The most of the author's material that goes into the prompt, counted after trimming.
 */
export const MATERIAL_LENGTH = 12_000;

/**
 * Asks for a source and a confidence with each trend, and gives a way out when the search fails:
 * say so in `honesty` and mark the judgement as inferred.
 */
const WITH_WEB =
  '作者允许联网。有搜索工具就查目标平台的短故事榜单、分类和读者讨论，至少 3 个来源；每条趋势带 source URL 和 confidence。没有工具 / 联网失败就如实写进 honesty，并把判断标成「推断」。';
/**
 * Refers to the material as being above, so the block that holds it has to come before this one.
 */
const WITHOUT_WEB =
  '作者没有开联网：只依据上面的材料和你已有的行业常识；没有材料支持的判断，confidence 标 low、source 写「推断」。';

/**
 * `sections` is used in rule 4 alone. The numbers are part of the texts, so a rule added or
 * removed means renumbering the others.
 */
const rulesFor = (sections: number) => [
  '1. 不得编造数据：名次、阅读量、「据统计」没有来源就不要写；宁可少写。',
  '2. 候选必须原创：写题材组合与差异点，不要复述任何现有作品的人物 / 剧情 / 专有名词。',
  '3. 每个候选都要有：一句话冲突（谁想要什么、被谁挡住、代价）、情绪承诺、前三行钩子、反转、至少 2 处可回看的埋线、风险。',
  `4. 短篇体量：一条主线、一个主视角、3–5 个主要人物、${sections} 节内收束；不要长篇世界观、群像成长、续集钩子。`,
  '5. 评分要诚实：demand / differentiation / fit / click 越高越好；competition 0 = 蓝海，10 = 极卷。没有依据就写 5，并在 honesty 说明。',
  '6. 不替作者决定：给出各自适合什么样的作者 / 读者，由作者选。',
  '7. 书名按类型抽卡：反差／疯癫／张力／社死／降维／规则破坏／摆烂／嘴炮各给一个方向，12–25 字完整句、看完书名能脑补一集；禁用疲劳词（霸道、娇妻、宠上天、虐哭了、甜炸了）。',
];

/**
 * Written out as text, not serialized from a value, which keeps the short lists and the score on
 * one line each. `today` is placed between quotes unescaped, so it must not contain any. The zeros
 * in `score` are placeholders; rule 5 explains the scale.
 */
const skeleton = (today: string) => `{
  "generatedAt": "${today}",
  "signals": [{ "trend": "一条趋势", "evidence": "具体观察", "source": "URL / 作者材料 / 推断", "confidence": "high|medium|low" }],
  "candidates": [{
    "title": "暂定书名",
    "titleCandidates": ["备选一", "备选二", "备选三", "备选四", "备选五", "备选六"],
    "genreId": "从题材列表里选一个 id",
    "tagIds": ["从标签列表里选 1–3 个 id"],
    "logline": "一句话冲突，不超过 60 字",
    "emotion": "读者读完的情绪，例如：憋屈后的翻盘",
    "hook": "前三行怎么抓人",
    "twist": "反转是什么",
    "seedClues": ["前面埋的线索 1", "线索 2"],
    "sectionBeats": ["第1节：...", "第2节：...", "第3节：..."],
    "intro": ["简介第一句", "第二句", "第三句"],
    "risks": ["同质化 / 审核 / 写作难度"],
    "score": { "demand": 0, "competition": 0, "differentiation": 0, "fit": 0, "click": 0 }
  }],
  "honesty": ["哪些是查到的、哪些是推断、这次调研的盲区"]
}`;

/**
 * Pairs each id with its name, as in `a=悬疑、b=年代`: the assistant chooses by the name and answers
 * with the id.
 */
const named = (entries: readonly { readonly id: string; readonly name: string }[]) =>
  entries.map(({ id, name }) => `${id}=${name}`).join('、');

/**
 * A blank value gives no line, and any other is trimmed.
 */
const filled = (label: string, value: string) => (value.trim() ? [`- ${label}：${value.trim()}`] : []);

/**
 * One topic reads `《雨夜》（话）`. The empty text for a first batch is filtered out where this is joined
 * with what the author wants to avoid, so no stray `；` remains.
 */
const seenTopics = (seen: readonly Pick<ShortRadarCandidate, 'title' | 'logline'>[]): string =>
  seen.length > 0
    ? `上一批已经出过的选题：${seen.map(({ title, logline }) => `《${title}》（${logline}）`).join('、')}`
    : '';

/** `today` as year-month-day. */
export function buildShortRadarPrompt(
  input: ShortRadarInput,
  taxonomy: ShortTaxonomy,
  today: string,
  trend: ShortTrend | null,
  /** The batch that the author has seen and wants other topics than. */
  seen: readonly Pick<ShortRadarCandidate, 'title' | 'logline'>[] = [],
): string {
  const { channelId, channelName, genreName, targetWords, allowWeb } = input;
  // Rounded, then held between 3 and 8: 2 becomes 3, 4.6 becomes 5 and 12 becomes 8. Zero and NaN
  // are falsy and turn into the default of 5 before the limits apply.
  const count = Math.min(8, Math.max(3, Math.round(input.count) || DEFAULT_SHORT_RADAR_INPUT.count));
  // Worked out once from the target length and used in the task, the preferences, rule 4 and the
  // closing line, so that the prompt doesn't contradict itself.
  const sections = shortSectionCount(targetWords);
  const { channels, genres, tags } = taxonomy.payload;
  // The preferences, categories, material and trend come before the rules and the output form that
  // refer to them. Topics seen before are put under what not to write, beside the author's own
  // wishes, and that line vanishes when both are empty. The answer is wanted in the chat and not
  // in a file, in contrast to the prompts that name a result path.
  return [
    `# 任务：短篇选题雷达（${today}）`,
    '',
    `你是番茄短故事的选题策划。请给作者 **${count} 个原创短篇选题**，每个都能在 ${sections} 节、约 ${targetWords} 字内写完。`,
    '这是策划，不是写正文：不要写完整章节，不要写大段剧情。',
    ...block(
      '作者的偏好',
      `- 频道：${channelName || '不限'}`,
      ...(genreName ? [`- 题材：${genreName}`] : []),
      ...filled('想要的情绪', input.emotion),
      `- 目标字数：约 ${targetWords} 字 / ${sections} 节（每节约 ${shortSectionWords(targetWords, sections)} 字）`,
      ...filled('目标读者', input.reader),
      ...filled('不要写', [input.avoid.trim(), seenTopics(seen)].filter(Boolean).join('；')),
    ),
    ...block(
      '当前短篇类目（候选里的 genreId / tagIds 必须从这里选）',
      `- 频道：${named(channels)}`,
      `- 题材：${named(channelId ? genresForChannel(taxonomy, channelId) : genres)}`,
      `- 标签：${named(tags)}`,
    ),
    ...block(
      '作者提供的材料（榜单 / 热评 / 一个模糊点子，可能为空）',
      head(input.material.trim(), MATERIAL_LENGTH) || '（没有）',
    ),
    ...shortTrendPromptBlock(trend),
    ...block('调研方式', allowWeb ? WITH_WEB : WITHOUT_WEB),
    ...block('铁律', ...rulesFor(sections)),
    ...block('输出（只输出 JSON；不要写文件、不要代码围栏、不要解释）', skeleton(today)),
    '',
    `sectionBeats 写 3–6 个关键节拍即可（最终会扩成 ${sections} 节），不要写成完整大纲。`,
  ].join('\n');
}
