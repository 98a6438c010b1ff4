import type { BookStats, GrowthState } from './book-stats';
import { type GrowthPrompts, growthActionPrompts } from './growth-prompts';
import { UPGRADE_STREAK_WARN } from './ledger-stats';

interface GrowthBanner {
  readonly kind: 'stale' | 'detail' | 'upgrade';
  readonly text: string;
}

export function growthBanners(growth: GrowthState | null | undefined): readonly GrowthBanner[] {
  if (!growth) return [];
  const { stale, detailMissing, upgradeStreak } = growth;
  const banners: GrowthBanner[] = [];
  if (stale) banners.push({ kind: 'stale', text: '成长阶梯基于旧简介，需要复核' });
  if (detailMissing.length > 0) banners.push({ kind: 'detail', text: `缺细节：${detailMissing.join('、')}` });
  if (upgradeStreak >= UPGRADE_STREAK_WARN) {
    const text = `连续 ${upgradeStreak} 章都发生了突破：放缓升级节奏，写写消化与代价`;
    banners.push({ kind: 'upgrade', text });
  }
  return banners;
}

/** What the assistant is asked to do for a book's growth ladder. */
export const growthPromptsOf = (
  { growth, anchor, currentChapter }: BookStats,
  title: string,
  today: string,
): GrowthPrompts =>
  growthActionPrompts({
    title: title || '未命名',
    today,
    ladderVersion: growth.ladderVersion ?? 0,
    ladderAnchorVersion: growth.ladderAnchorVersion ?? 0,
    anchorVersion: anchor.version,
    detailMissing: growth.detailMissing,
    currentChapter,
  });
