/** The growth ladder: the stages of a book's protagonist on each axis, and how its file is read. */

import { splitLines } from '../../common/text';
import { cleanField } from './ledgers';
import { headerNumber, headerText, isSectionStart } from './planning-lines';

/** A line of the file. A field without a value is absent. */
export interface LadderRecord {
  /** A stage id such as P1 or T3, or empty. */
  readonly id: string;
  readonly name: string;
  readonly from: number | null;
  readonly to: number | null;
  /** Its chapters as written, 待定 while they are open, or empty. */
  readonly rangeText: string;
  readonly fields: Readonly<Record<string, string>>;
}

export type Axis = 'power' | 'wealth' | 'status';

/** The fields of a row of the timeline that name stages. */
export const ROW_AXES = ['力量', '财富', '地位', '身份', '技术'] as const;

/** Also the label of the axis in the stage table. */
export const AXIS_NAME: Readonly<Record<Axis, string>> = { power: '力量', wealth: '财富', status: '地位' };

export interface AxisLadder {
  readonly axis: Axis;
  /** Empty when the heading says only the axis. */
  readonly title: string;
  /** The letters of its stage ids. */
  readonly prefix: string;
  readonly note: string;
  readonly stages: readonly LadderRecord[];
}

export interface GrowthLadder {
  readonly version: number;
  readonly updatedAt: string;
  /** The anchor card that it was written against. */
  readonly anchorVersion: number;
  readonly ladders: readonly AxisLadder[];
  readonly resources: readonly LadderRecord[];
  readonly relations: { readonly rules: readonly string[]; readonly links: readonly LadderRecord[] };
  readonly roles: readonly LadderRecord[];
  /** The stage table: chapter ranges beside the stages reached in them. */
  readonly timeline: readonly LadderRecord[];
  readonly goldenFinger: readonly LadderRecord[];
  /** Rules of growth that must not be broken. */
  readonly guards: readonly string[];
  readonly rawLength: number;
}

const ID_RE = /^([A-Za-z]{1,2})(\d{1,3})$/;

export const prefixOf = (id: string): string => ID_RE.exec(id)?.[1] ?? '';
export const numberOf = (id: string): number => Number(ID_RE.exec(id)?.[2] ?? 0);

type Kind = Exclude<keyof GrowthLadder, 'version' | 'updatedAt' | 'anchorVersion' | 'rawLength' | 'ladders'>;

/** The first that a heading begins with says what its section holds. */
const SECTIONS: readonly (readonly [Kind | Axis, RegExp])[] = [
  ['timeline', /^(?:阶段总表|阶段对照)/],
  ['resources', /^资源/],
  ['relations', /^(?:人际|关系)/],
  ['roles', /^(?:角色|人物)/],
  ['goldenFinger', /^金手指/],
  ['guards', /^(?:防线|不可违背|硬规则)/],
  ['wealth', /^(?:财富|金钱|经济)/],
  ['status', /^(?:社会地位|地位|身份|品阶)/],
  ['power', /^(?:力量|修炼|境界|技术|科技|规则层级|推理|体系)/],
];

const AXIS_WORD = /^(?:力量体系|力量|修炼体系|修炼|财富|社会地位|地位|体系)[：:·\s]*/;
const HEADING_PREFIX = /[（(]\s*([A-Za-z]{1,2})\s*[）)]/;
const RANGE = /^第\s*(\d+)\s*[-~–—至到]\s*(\d+)\s*章$/;
const FIELD = /^([^：:·]{1,8})[：:]\s*(.*)$/;
const OPEN_RANGE = '待定';
const GUARDS_MAX = 10;

interface Section {
  readonly heading: string;
  /** The texts of its bullet lines. */
  readonly bullets: readonly string[];
}

function sectionsOf(lines: readonly string[]): Section[] {
  const sections: { readonly heading: string; readonly bullets: string[] }[] = [];
  for (const line of lines) {
    const bullet = /^[-*]\s+(.+)$/.exec(line.trim())?.[1];
    if (isSectionStart(line)) sections.push({ heading: line.slice(2).trim(), bullets: [] });
    else if (bullet) sections.at(-1)?.bullets.push(bullet);
  }
  return sections;
}

function readRecord(bullet: string): LadderRecord {
  const parts = bullet
    .split(/[·｜]/)
    .map((part) => part.trim())
    .filter((part) => part !== '');
  const id = ID_RE.test(parts[0] ?? '') ? parts[0]! : '';
  const fields = new Map<string, string>();
  let record = { id, name: '', from: null as number | null, to: null as number | null, rangeText: '' };
  for (const part of id ? parts.slice(1) : parts) {
    const range = RANGE.exec(part);
    const field = FIELD.exec(part);
    if (range) record = { ...record, from: Number(range[1]), to: Number(range[2]), rangeText: part };
    else if (part === OPEN_RANGE) record = { ...record, rangeText: part };
    else if (field) fields.set(field[1]!.trim(), cleanField(field[2]!, 160));
    else record = { ...record, name: record.name || cleanField(part, 40) };
  }
  return { ...record, fields: Object.fromEntries([...fields].filter(([, value]) => value !== '')) };
}

const isNamed = ({ id, name }: LadderRecord) => id !== '' || name !== '';
const isNote = (record: LadderRecord) => !isNamed(record) && Object.keys(record.fields).length > 0;

const noteText = ({ fields }: LadderRecord): string =>
  Object.entries(fields)
    .map(([label, value]) => `${label}：${value}`)
    .join('；');

function readAxis(axis: Axis, { heading, bullets }: Section): AxisLadder | null {
  const records = bullets.map(readRecord);
  const stages = records.filter(({ id }) => id !== '');
  const note = cleanField(records.filter(isNote).map(noteText).join('；'), 200);
  if (stages.length === 0 && note === '') return null;
  const title = heading.replace(HEADING_PREFIX, '').trim().replace(AXIS_WORD, '');
  const prefix = HEADING_PREFIX.exec(heading)?.[1] ?? prefixOf(stages[0]?.id ?? '');
  return { axis, title: cleanField(title, 30), prefix, note, stages };
}

const isAxis = (kind: string): kind is Axis => Object.hasOwn(AXIS_NAME, kind);

/** Reads any text; null when it holds no ladder, resource, stage, role or relation. */
export function parseGrowthLadder(text: string): GrowthLadder | null {
  const lines = splitLines(text);
  const sections = sectionsOf(lines).flatMap((section) => {
    const kind = SECTIONS.find(([, start]) => start.test(section.heading))?.[0];
    return kind ? [{ kind, section }] : [];
  });
  const of = (wanted: Kind) => sections.flatMap(({ kind, section }) => (kind === wanted ? [section] : []));
  const records = (wanted: Kind) => of(wanted).flatMap(({ bullets }) => bullets.map(readRecord));
  const named = (wanted: Kind) => records(wanted).filter(isNamed);
  const guardsOf = ({ bullets }: Section) =>
    bullets
      .map((bullet) => cleanField(bullet, 120))
      .filter((guard) => guard !== '')
      .slice(0, GUARDS_MAX);

  const ladder: GrowthLadder = {
    version: headerNumber(lines, '版本'),
    updatedAt: headerText(lines, '更新时间'),
    anchorVersion: headerNumber(lines, '锚点版本'),
    ladders: sections.flatMap(({ kind, section }) => (isAxis(kind) ? (readAxis(kind, section) ?? []) : [])),
    resources: named('resources'),
    relations: {
      rules: records('relations').filter(isNote).map(noteText),
      links: named('relations'),
    },
    roles: named('roles'),
    timeline: named('timeline'),
    goldenFinger: named('goldenFinger'),
    guards: of('guards').flatMap(guardsOf),
    rawLength: text.length,
  };
  const { ladders, resources, timeline, roles, relations } = ladder;
  const hasContent = [ladders, resources, timeline, roles, relations.links].some((part) => part.length > 0);
  return hasContent ? ladder : null;
}

/** Stands for every stage. */
export const ALL_STAGES = '*';

const ID_RANGE = /^([A-Za-z]{1,2})(\d{1,3})[-~–—至到](?:[A-Za-z]{1,2})?(\d{1,3})$/;
const IDS_MAX = 200;

/** The stage ids that a field lists, ranges written out. */
export function expandIds(text: string | undefined): string[] {
  if (!text) return [];
  if (/全阶段|全部|通用|所有阶段/.test(text)) return [ALL_STAGES];
  const pieces = text.replace(/\s*([-~–—至到])\s*/g, '$1').split(/[、，,;；/\s]+/);
  const ids: string[] = [];
  for (const piece of pieces) {
    const range = ID_RANGE.exec(piece);
    if (range) {
      const ends = [Number(range[2]), Number(range[3])];
      const last = Math.max(...ends);
      for (let number = Math.min(...ends); number <= last && ids.length < IDS_MAX; number++) {
        ids.push(`${range[1]}${number}`);
      }
    } else if (ID_RE.test(piece)) {
      ids.push(piece);
    }
  }
  return ids;
}

export const findProtagonist = ({ roles }: Pick<GrowthLadder, 'roles'>): LadderRecord | null =>
  roles.find(({ fields }) => fields.定位?.includes('主角')) ?? null;

/** The ladder that the protagonist climbs first of all. */
export const mainPowerLadder = ({ ladders }: Pick<GrowthLadder, 'ladders'>): AxisLadder | null =>
  ladders.find(({ axis, stages }) => axis === 'power' && stages.length >= 2) ?? null;

/** A resource or row as texts name it. */
export const labelOf = ({ name, id }: LadderRecord): string => name || id;
