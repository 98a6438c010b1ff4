/** From a vague idea to a blueprint: story cards to choose from, then everything from the chosen story. */

import { isRecord } from '../../common/values';
import { askFor, removeRoundFile } from './ask';
import { type BookChannel, type BookLength, bookLength, newBlueprint } from './blueprint';
import { replaceBlueprint } from './blueprint-file';
import { fail, parseJson, writtenRecord, writtenText } from './checks';
import { showBlueprintOf } from './drawer-store';
import { FIELD_RULES, FIELDS_SCHEMA, parseAllFields } from './frame';
import { type RoundDeps, type RoundFailure, type RoundResult, timeOf } from './round';

export interface StoryCard {
  readonly title: string;
  /** Who, in what situation, meets what. */
  readonly oneLine: string;
  /** Why readers go on. */
  readonly hook: string;
}

export const MAX_TAGS = 10;
export const TAG_CHARS = 10;
/** The least characters of a story in the author's own words. */
export const STORY_MIN = 10;

export interface InspireInput {
  readonly bookTitle: string;
  readonly channel: BookChannel;
  readonly genre: string;
  readonly tags: readonly string[];
  readonly wanChars: number;
}

const CARDS = 4;
const CARD = { title: '…', oneLine: '…', hook: '…' };
const CARDS_SCHEMA = JSON.stringify({ cards: Array(CARDS).fill(CARD) }, null, 2);
const MAX_SHOWN = 12;

/** The story that a chosen card stands for. */
export const cardText = ({ title, oneLine, hook }: StoryCard): string => `${title}：${oneLine}。${hook}`;

const trackText = ({ channel, genre, tags, wanChars }: InspireInput) =>
  `频道：${channel}；类型：${genre}；标签：${tags.join('、') || '无'}；篇幅：约 ${wanChars} 万字`;

export const lengthText = ({ chapters, volumes }: BookLength): string => `${chapters} 章、${volumes} 卷`;

/** `shown`: ideas that the author sees already. */
export const cardsBody = (input: InspireInput, shown: readonly string[]): string =>
  [
    '## 这本书',
    `- 书名：${input.bookTitle}；${trackText(input)}`,
    '',
    '## 要求',
    '写 4 张互不相同的故事卡，每张都能撑起一本这个篇幅的长篇：',
    '- title：暂定名，≤20 字',
    '- oneLine：谁，在什么处境下，遇到了什么事，≤60 字',
    '- hook：读者为什么会追下去（开篇钩子 + 长线期待），≤120 字',
    '4 张之间主角身份、核心冲突都要不同。',
    ...(shown.length > 0
      ? ['下面这些点子页面上已经有了，不要重复：', ...shown.slice(0, MAX_SHOWN).map((idea) => `- ${idea}`)]
      : []),
  ].join('\n');

export function parseCards(raw: string): StoryCard[] {
  const result = parseJson(raw, '助手写的不是合法 JSON');
  const cards = isRecord(result) ? result.cards : null;
  if (!Array.isArray(cards) || cards.length !== CARDS) return fail('助手结果应有 4 张故事卡');
  return cards.map((each) => {
    const card = writtenRecord('故事卡', each);
    return {
      title: writtenText('故事卡标题', card.title, 1, 20),
      oneLine: writtenText('故事卡一句话', card.oneLine, 1, 60),
      hook: writtenText('故事卡钩子', card.hook, 1, 120),
    };
  });
}

export async function drawCards(
  deps: RoundDeps,
  ws: string,
  input: InspireInput,
  shown: readonly string[],
): Promise<{ readonly ok: true; readonly cards: readonly StoryCard[] } | RoundFailure> {
  const task = 'inspire-cards';
  const body = cardsBody(input, shown);
  const frame = { bookTitle: input.bookTitle, task, body, schema: CARDS_SCHEMA } as const;
  const result = await askFor(deps, ws, frame, parseCards);
  if (!result.ok) return result;
  await removeRoundFile(deps, ws, task);
  return { ok: true, cards: result.value };
}

interface StoryInput extends InspireInput {
  readonly story: string;
}

const inspireBody = (input: StoryInput): string =>
  [
    '## 起点',
    `- ${trackText(input)}、${lengthText(bookLength(input.wanChars))}`,
    `- 作者选的故事：${input.story}`,
    '',
    '## 要求',
    '1. 以作者选的故事为核心展开：题材、主角的基本处境、核心冲突的方向都不要换。',
    '2. 各块的长度与写法：',
    FIELD_RULES,
  ].join('\n');

/** A blueprint that cannot be saved is thrown; what the assistant wrote stays in its file then. */
export async function generateFromInspire(
  deps: RoundDeps,
  ws: string,
  input: StoryInput,
): Promise<RoundResult> {
  const task = 'blueprint';
  const { bookTitle, wanChars, genre, channel, tags } = input;
  const frame = { bookTitle, task, body: inspireBody(input), schema: FIELDS_SCHEMA } as const;
  const result = await askFor(deps, ws, frame, parseAllFields);
  if (!result.ok) return result;
  const { text, value: fields } = result;
  const track = { genre, channel, tags };
  const blueprint = newBlueprint({ start: 'inspire', wanChars, track, fields, now: timeOf(deps) });
  await replaceBlueprint(deps.invoke, ws, blueprint);
  await removeRoundFile(deps, ws, task);
  showBlueprintOf(ws);
  return { ok: true, text };
}
