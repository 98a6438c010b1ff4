import type { KnowledgeEntryRow } from '../../common/records/knowledge';

interface Dimension {
  readonly key: string;
  readonly label: string;
  readonly hint: string;
  /** Entries of these count for it. */
  readonly categories: readonly string[];
}

/** What a long novel's setting consists of. */
const CANON_DIMS: readonly Dimension[] = [
  {
    key: 'idea',
    label: '定位与核心创意',
    hint: '这本书卖什么、凭什么不一样',
    categories: ['position', 'idea'],
  },
  { key: 'world', label: '世界观', hint: '修炼体系、地理、势力格局底层的规则', categories: ['world'] },
  {
    key: 'character',
    label: '人物',
    hint: '主角与主要配角的欲望/恐惧/代价',
    categories: ['character'],
  },
  { key: 'faction', label: '势力', hint: '宗门、家族、朝堂——谁跟谁有仇', categories: ['faction'] },
  {
    key: 'outline',
    label: '主线与大纲',
    hint: '这本书要走到哪、分几卷',
    categories: ['outline', 'chapter'],
  },
  { key: 'glossary', label: '术语与规则', hint: '专有名词、境界、法宝的统一口径', categories: ['glossary'] },
  { key: 'hook', label: '开篇钩子', hint: '前三章凭什么让人读下去', categories: ['hook'] },
  {
    key: 'craft',
    label: '场景与文笔',
    hint: '这本书的质感：怎么描景、怎么说话',
    categories: ['scene', 'dialogue', 'prose'],
  },
];

/** Bytes from which a dimension counts as full. */
const DIM_FULL = 1200;

export type DimLevel = 'empty' | 'thin' | 'mid' | 'ok';

export interface CanonDim extends Dimension {
  readonly count: number;
  readonly size: number;
  /** From 0 to 1. */
  readonly fill: number;
  readonly level: DimLevel;
}

function levelOf(fill: number): DimLevel {
  if (fill === 0) return 'empty';
  if (fill < 0.4) return 'thin';
  return fill < 0.75 ? 'mid' : 'ok';
}

/** How completely a setting collection covers what a long novel needs; `overall`: from 0 to 1. */
export function measureCanon(entries: readonly Pick<KnowledgeEntryRow, 'category' | 'contentBytes'>[]): {
  readonly dims: readonly CanonDim[];
  readonly overall: number;
} {
  const dims = CANON_DIMS.map((dim): CanonDim => {
    const hits = entries.filter(({ category }) => dim.categories.includes(category));
    const size = hits.reduce((sum, { contentBytes }) => sum + (contentBytes || 0), 0);
    const fill = Math.min(1, size / DIM_FULL);
    return { ...dim, count: hits.length, size, fill, level: levelOf(fill) };
  });
  return { dims, overall: dims.reduce((sum, { fill }) => sum + fill, 0) / dims.length };
}
