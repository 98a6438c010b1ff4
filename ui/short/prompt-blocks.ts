/** Pieces that several prompts of a short story share: lists of lines, each with its own empty line before it. */

import type { ShortTrendMove } from '../../common/records/library';
import type { ShortRun } from './run-model';
import type { ShortTaxonomyChoice, ShortTrend } from './taxonomy';

/** A heading with lines under it. */
export const block = (heading: string, ...lines: readonly string[]): string[] => [
  '',
  `## ${heading}`,
  ...lines,
];

/** The same, but nothing at all for a text that is empty. */
export function optional(heading: string, text: string | null | undefined, ...after: string[]): string[] {
  // A text of spaces counts as empty. The lines in `after` go with it, so an instruction about the
  // text can't stand there without the text itself.
  const trimmed = text?.trim();
  return trimmed ? block(heading, trimmed, ...after) : [];
}

/** What the author has said of the story until now. */
export type AuthorWishes = Pick<ShortRun, 'idea' | 'extra' | 'reviewNote'>;

/**
 * Trims the three wishes and drops the blank ones. With `extra` alone filled in, the block has its
 * heading and one line, and with none filled in there is no block at all, not even the heading.
 */
export function wishesBlock({ idea, extra, reviewNote }: AuthorWishes): string[] {
  const wishes = [
    ['故事想法：', idea.trim()],
    ['补充要求：', extra.trim()],
    ['对创作卡的意见：', reviewNote.trim()],
  ];
  const lines = wishes.flatMap(([label, wish]) => (wish ? [`${label}${wish}`] : []));
  return lines.length > 0 ? block('作者的要求（事实以创作卡为准）', ...lines) : [];
}

/**
 * Returns three separate lines, so it can be spread into a block and joined with the rest. The
 * text is put in as it is, without being parsed.
 */
export const jsonFence = (json: string): string[] => ['```json', json, '```'];

export const fenceJson = (value: unknown): string[] => jsonFence(JSON.stringify(value, null, 2));

/**
 * Gives a list of one line or of none, so that callers can spread it without asking first whether
 * there is anything to say.
 */
const listed = (label: string, items: readonly string[], between: string) =>
  items.length > 0 ? [`- ${label}：${items.join(between)}`] : [];

/**
 * A hint alone doesn't make a block: `{ genreHint: '…' }` gives an empty list, because the hint
 * explains a genre and is read together with a channel, genre or tag. A null choice is treated as
 * an empty one.
 */
export function taxonomyBlock(choice: ShortTaxonomyChoice | null | undefined): string[] {
  const { channelName, genreName, genreHint, tagNames = [] } = choice ?? {};
  if (!channelName && !genreName && tagNames.length === 0) return [];
  return block(
    '频道与题材',
    ...(channelName ? [`- 频道：${channelName}`] : []),
    ...(genreName ? [`- 题材：${genreName}`] : []),
    ...listed('标签', tagNames, '、'),
    ...(genreHint ? [`- 题材写法：${genreHint}`] : []),
    '按这个题材的读者预期写；如果作者的故事想法与题材冲突，以故事想法为准，并在 logline 里体现差异。',
  );
}

/**
 * The confidence is shown only beside a reason. `悬疑` with reason `热` and confidence `high` becomes
 * `悬疑（热，high）`, without the confidence `悬疑（热）`, and without a reason just `悬疑`.
 */
const moveText = ({ id, reason, confidence }: ShortTrendMove) =>
  reason ? `${id}（${reason}${confidence && `，${confidence}`}）` : id;

/**
 * Only a missing trend gives nothing. A trend whose lists are all empty still yields the dated
 * heading and the closing line.
 */
export function shortTrendPromptBlock(trend: ShortTrend | null | undefined): string[] {
  if (!trend) return [];
  const { day, summary, rising, declining, newTags, signals, honesty } = trend;
  // An empty source or confidence is spelled out as not given, so the assistant can't take the gap
  // for a sure finding.
  const seen = signals.map(
    (signal) => `${signal.trend}（${signal.source || '未写来源'}，${signal.confidence || '未写把握'}）`,
  );
  return block(
    `已发布的趋势摘要（${day}）`,
    ...(summary ? [`- 总评：${summary}`] : []),
    ...listed('在涨', rising.map(moveText), '；'),
    ...listed('在饱和 / 退', declining.map(moveText), '；'),
    ...listed(
      '新标签提议',
      newTags.map(({ name, reason }) => `${name}（${reason}）`),
      '；',
    ),
    ...listed('趋势依据', seen, '；'),
    ...listed('调研边界', honesty, '；'),
    '这份摘要是有日期的材料，可以引用；不要把它没有的数字二次编造成新数据。',
  );
}
