/** The figures at the head of a book's page. */

import type { BookStats } from '../book/book-stats';
import { filesElsewhere } from '../book/files-elsewhere';
import { formatWords } from '../book/next-action';
import { isLimited, lacksCharacters } from '../book/resource-gaps';
import type { BookResources } from '../book/resources';
import type { BookTabContext } from './tab-context';

export interface Tile {
  readonly label: string;
  readonly value: string;
  readonly note: string;
  /** The tab that it leads to. */
  readonly tab?: string;
  readonly isAlarming?: boolean;
}

type Figure = Pick<Tile, 'value' | 'note' | 'isAlarming'>;

function characterFigure(res: BookResources): Figure {
  const { characters } = res.canon;
  const isLacking = lacksCharacters(res);
  const count = (tier: string) => characters.filter((card) => card.tier === tier).length;
  const isPlannedOnly = characters.length === 0 && res.planning.some(({ key }) => key === 'character');
  return {
    value: isLacking ? '—' : String(characters.length),
    note: isLimited(res, ['character'])
      ? '人物设定未全部载入'
      : isLacking
        ? '暂时读不到'
        : isPlannedOnly
          ? '暂无设定卡片 · 可查看人物规划'
          : `主角 ${count('lead')} · 反派 ${count('villain')}`,
  };
}

function mainLineFigure({ workspaceId, mainLine, filesKnown, fileReadFailed }: BookResources): Figure {
  if (mainLine) {
    const current = mainLine.nodes.find(({ state }) => state === 'current');
    return { value: `${current?.id ?? '已完成'} · ${mainLine.done}/${mainLine.total}`, note: '来自锚点卡' };
  }
  const note = !filesKnown
    ? filesElsewhere(workspaceId)
    : fileReadFailed?.anchor
      ? '锚点卡暂时读不到或无法解析'
      : '还没有锚点卡';
  return { value: '—', note };
}

export function overviewTiles(
  { known, res, loading }: Pick<BookTabContext, 'known' | 'res' | 'loading'>,
  target?: number,
): Tile[] {
  const missing = { value: '—', note: loading ? '读取中…' : '暂时读不到' };
  const ofStats = (stats: BookStats | null, figure: (stats: BookStats) => Figure) =>
    stats ? figure(stats) : missing;
  const ofResources = (figure: (res: BookResources) => Figure) => (res ? figure(res) : missing);
  return [
    {
      label: '章节',
      tab: 'chapters',
      ...ofStats(known.chapters, ({ chapters, settledCount }) => ({
        value: `${chapters} 章${target ? ` / ${target}` : ''}`,
        note: `已结算 ${settledCount}`,
      })),
    },
    {
      label: '总字数',
      ...ofStats(known.chapters, ({ words }) => ({ value: formatWords(words), note: '按目录大小估算' })),
    },
    { label: '人物', tab: 'characters', ...ofResources(characterFigure) },
    { label: '主线', tab: 'storyline', ...ofResources(mainLineFigure) },
    {
      label: '伏笔悬置',
      tab: 'hooks',
      ...ofStats(known.hooks, ({ hooks }) => ({
        value: String(hooks.planted),
        note: `已回收 ${hooks.resolved}`,
      })),
    },
    {
      label: '该收的伏笔',
      tab: 'hooks',
      ...ofStats(known.hooks, ({ hooks }) => ({
        value: String(hooks.attention.length),
        note: `下一章计划收 ${hooks.dueNext.length}`,
        isAlarming: hooks.attention.length > 0,
      })),
    },
  ];
}
