import type { GrowthState } from '../book/book-stats';

export interface GrowthBanner {
  readonly kind: 'stale' | 'detail' | 'upgrade';
  readonly text: string;
}

/** Breakthroughs in a row from which on a book climbs too fast. */
export const UPGRADE_STREAK_WARN = 3;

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
