/** The growth ladder as other prompts and the knowledge base carry it, each within a budget. */

import { pad3 } from '../../common/chapter-review';
import {
  AXIS_NAME,
  type AxisLadder,
  type GrowthLadder,
  type LadderRecord,
  labelOf,
  ROW_AXES,
} from './growth-ladder';
import { cleanField } from './ledgers';

const LADDER_BLOCK_BUDGET = 2400;
const LADDER_KB_BUDGET = 1100;
/** The knowledge entry that holds the ladder's summary. */
export const LADDER_KB_TITLE = '成长阶梯（摘要）';

const RESOURCES_MAX = 14;

function ladderLine({ axis, title, stages, note }: AxisLadder): string {
  const steps = stages.map(({ id, name }) => `${id} ${name || '?'}`).join(' → ');
  const about = note ? `（${cleanField(note, 60)}）` : '';
  return `${AXIS_NAME[axis]}${title && `·${title}`}：${steps}${about}`;
}

function timelineLine({ id, name, from, to, fields }: LadderRecord): string {
  const range = from === null || to === null ? '待定' : `第${pad3(from)}-${pad3(to)}章`;
  const positions = ROW_AXES.flatMap((axis) => (fields[axis] ? [`${axis} ${fields[axis]}`] : [])).join(' / ');
  return [
    `- ${id || '·'} ${range} ${name}`,
    ...(fields.节点 ? [`节点 ${fields.节点}`] : []),
    ...(positions ? [positions] : []),
    ...(fields.对手 ? [`对手 ${cleanField(fields.对手, 20)}`] : []),
  ].join('｜');
}

/** Takes each line that still fits; a long one does not keep out the shorter ones behind it. */
export function fitLines(first: readonly string[], lines: readonly string[], budget: number): string {
  const taken = [...first];
  let length = first.join('\n').length;
  for (const line of lines) {
    if (length + line.length + 1 > budget) continue;
    taken.push(line);
    length += line.length + 1;
  }
  return taken.join('\n');
}

const titled = (title: string, lines: readonly string[]): readonly string[] =>
  lines.length > 0 ? [title, ...lines] : [];

const timelineLines = ({ timeline }: GrowthLadder) => titled('阶段总表：', timeline.map(timelineLine));
const guardLines = (guards: readonly string[]) =>
  titled(
    '防线：',
    guards.map((guard) => `- ${guard}`),
  );

function resourceLines({ resources }: GrowthLadder): readonly string[] {
  const names = resources.slice(0, RESOURCES_MAX).map((resource) => {
    const stages = resource.fields.适用;
    return `${labelOf(resource)}${stages ? `(${cleanField(stages, 12)})` : ''}`;
  });
  return names.length > 0 ? [`资源（适用阶段）：${names.join('、')}`] : [];
}

function roleLines({ roles }: GrowthLadder): readonly string[] {
  const names = roles.map((role) => {
    const part = role.fields.定位;
    return `${labelOf(role)}${part ? `（${cleanField(part, 12)}）` : ''}`;
  });
  return names.length > 0 ? [`角色：${names.join('、')}`] : [];
}

export const ladderBlock = (ladder: GrowthLadder, budget = LADDER_BLOCK_BUDGET): string =>
  fitLines(
    ['## 本书成长阶梯（各轴的阶段与阶段总表；任何人物 / 势力 / 情节都不能越过它）'],
    [
      ...timelineLines(ladder),
      ...ladder.ladders.map(ladderLine),
      ...guardLines(ladder.guards),
      ...roleLines(ladder),
      ...resourceLines(ladder),
    ],
    budget,
  );

const LADDER_RULE =
  '本步产物必须与上面的成长阶梯一致：人物的起点与终点要落在阶梯的阶段上，势力、资源要对应到阶段，章节安排要对得上阶段总表。';
const LADDER_ADVICE =
  '如果你认为阶梯本身应该修改，在产物最后单独写一段「## 成长阶梯修改建议」，不要自行改写。';

/** A product that becomes a chapter has no place for advice. */
export const ladderSection = (ladder: GrowthLadder, takesAdvice: boolean): string =>
  `\n${ladderBlock(ladder)}\n${LADDER_RULE}${takesAdvice ? LADDER_ADVICE : ''}`;

export const ladderKbSummary = (ladder: GrowthLadder, budget = LADDER_KB_BUDGET): string =>
  fitLines(
    [],
    [...ladder.ladders.map(ladderLine), ...timelineLines(ladder), ...guardLines(ladder.guards.slice(0, 4))],
    budget,
  );
