/** How the story status words what the ledgers say. */

import type { BookStats } from '../book/book-stats';
import { DRIFT_WARN, MOOD_STREAK_WARN } from '../book/ledger-stats';
import { THRILL_LEVEL_LABEL } from '../book/ledgers';

/** The name of a chapter; some ledgers do not know the number. */
export const chap = (chapter: number | null | undefined): string => `第 ${chapter ?? '?'} 章`;

const NAMED_CHAPTERS = 6;

/** Which chapters were written and not settled. */
export function unsettledText(chapters: readonly number[]): string {
  const which =
    chapters.length <= NAMED_CHAPTERS
      ? `第 ${chapters.join('、')} 章`
      : `${chapters.length} 章（第 ${chapters[0]}–${chapters.at(-1)} 章之间）`;
  return `${which}写完了还没结算——伏笔台账和爽点统计都还没记上这几章`;
}

interface StateLine {
  readonly label: string;
  readonly text: string;
  readonly alarm?: true;
}

/** Where the plans stand, and what has not moved for too long. */
export function stateLines({ anchor, horizon, progress, mood }: BookStats): StateLine[] {
  const lines: StateLine[] = [];
  if (anchor.known) {
    const at = `v${anchor.version} · 当前 ${anchor.currentNode?.id ?? '未定位'}`;
    lines.push({ label: '锚点：', text: anchor.has ? at : '未建立' });
  }
  if (horizon.known) {
    const planned = horizon.planned > 0 ? chap(horizon.planned) : '未分段';
    const stale = horizon.stale.length > 0 ? ` · ${horizon.stale.length} 段待复核` : '';
    lines.push({ label: '规划到：', text: planned + stale });
  }
  if (progress.stalledStreak >= DRIFT_WARN) {
    lines.push({ label: '主线：', text: `连续 ${progress.stalledStreak} 章未推进`, alarm: true });
  }
  if (mood.streak >= MOOD_STREAK_WARN) {
    lines.push({ label: '情绪：', text: `连续 ${mood.streak} 章「${mood.streakTone}」`, alarm: true });
  }
  return lines;
}

/** What the ledger says when nothing in it is open. */
export function noOpenHooks({ total, planned }: Pick<BookStats['hooks'], 'total' | 'planned'>): string {
  if (total > 0) return '没有悬置的伏笔';
  return planned > 0
    ? `还没有真的埋下的伏笔：开写计划里排了 ${planned} 条，写到对应章节、结算后会转成悬置中`
    : '台账是空的：结算一章，云端助手 会把这一章埋的伏笔记进来';
}

export const trendTitle = ({ ch, level }: BookStats['thrills']['trend'][number]): string =>
  `${chap(ch)}：${level === 0 ? '没有爽点' : `${THRILL_LEVEL_LABEL[level]}爽`}`;
