/** What a settled chapter changed in the story, and how the assistant's account of it is read. */

import { head } from '../../common/text';
import { fieldsOf, filledOf, isRecord, listOf, textOf } from '../../common/values';

export type Level = 1 | 2 | 3;

export const THRILL_LEVEL_LABEL: Readonly<Record<Level, string>> = { 1: '小', 2: '中', 3: '大' };
export const LABEL_LEVEL: ReadonlyMap<string, Level> = new Map([
  ['小', 1],
  ['中', 2],
  ['大', 3],
]);

/** A moment of the chapter that pays off for the reader. */
export interface Thrill {
  readonly kind: string;
  readonly level: Level;
  readonly note: string;
  /** Word for word from the chapter. */
  readonly evidence?: string;
}

export const THRILL_KINDS: readonly string[] = [
  '打脸',
  '逆袭',
  '升级',
  '夺宝',
  '揭秘',
  '反转',
  '复仇',
  '认可',
  '情感',
];
const MAX_THRILLS_PER_CHAPTER = 6;
const MAX_KIND = 6;
const MAX_NOTE = 80;

export type Advance = 'main' | 'side' | 'none';

/** How far the chapter took the main line. */
export interface ChapterProgress {
  readonly advance: Advance;
  /** The node of the anchor card (N1, N2, …) that it worked on. */
  readonly node: string | null;
  readonly note: string;
}

/** A character whose situation changed; a field that did not change is empty. */
export interface CharacterState {
  readonly name: string;
  readonly location: string;
  readonly condition: string;
  readonly goal: string;
  readonly knows: string;
  readonly relation: string;
}

const MAX_CHARACTER_STATES = 12;
const MAX_OPEN_LOOPS = 8;

export type MoodTone = '压' | '扬' | '紧' | '缓' | '转';
const MOOD_TONES: readonly MoodTone[] = ['压', '扬', '紧', '缓', '转'];

export interface ChapterMood {
  readonly tone: MoodTone;
  readonly level: Level;
  readonly note: string;
}

/** The state of the story after one chapter. */
export interface SummaryFacts {
  readonly progress: ChapterProgress | null;
  readonly characters: readonly CharacterState[];
  /** What the next chapter has to pick up. */
  readonly openLoops: readonly string[];
  readonly mood: ChapterMood | null;
}

export interface Breakthrough {
  readonly from: string;
  readonly to: string;
  /** It was prepared earlier in the book. */
  readonly foreshadowed: boolean;
  readonly cost: string;
}

export interface GrowthResources {
  readonly gain: readonly string[];
  readonly spend: readonly string[];
  /** Everything important that the protagonist holds after the chapter. */
  readonly hold: readonly string[];
}

/** How the protagonist grew in one chapter. */
export interface GrowthFacts {
  /** From the letters of a ladder to the stage reached on it. */
  readonly positions: Readonly<Record<string, string>>;
  readonly breakthrough: Breakthrough | null;
  readonly resources: GrowthResources;
}

/** Quotes from the chapter that prove its growth. */
export interface GrowthEvidence {
  readonly positions: string;
  readonly breakthrough: string;
  readonly resources: string;
}

export const GROWTH_LIST_MAX = 6;
export const NO_RESOURCES: GrowthResources = { gain: [], spend: [], hold: [] };

/** Says that a character is dead or gone, wherever it stands in a condition. */
export const GONE_PATTERN = /死亡|身亡|已死|阵亡|毙命|离世|被杀|遇害|离场|离开本地|下落不明/;

const clip = (text: string, limit: number) => (text.length > limit ? `${head(text, limit - 1)}…` : text);

/** A text as one field of a line: without the characters that separate fields. */
export const cleanField = (text: string, limit: number): string =>
  clip(
    text
      .replace(/[\r\n]+/g, ' ')
      .replace(/[｜【】]/g, '')
      .trim(),
    limit,
  );

/** A text as one line of limited length. */
export const shortLine = (text: string, limit: number): string =>
  clip(text.replace(/\s+/g, ' ').trim(), limit);

const field = (value: unknown, limit: number) => cleanField(textOf(value), limit);

const levelOfNumber = (number: number): Level => (number >= 3 ? 3 : number >= 2 ? 2 : 1);

export function toLevel(value: unknown): Level {
  if (typeof value === 'number') return levelOfNumber(value);
  if (typeof value !== 'string') return 1;
  const text = value.trim();
  const named = LABEL_LEVEL.get(text);
  if (named) return named;
  if (Number.isFinite(Number(text))) return levelOfNumber(Number(text));
  if (/[大高强]/.test(text)) return 3;
  return text.includes('中') ? 2 : 1;
}

export function normalizeThrills(value: unknown): Thrill[] {
  const thrills = listOf(value).flatMap((item): Thrill[] => {
    const raw = fieldsOf(item);
    const note = shortLine(textOf(raw.note), MAX_NOTE);
    if (note === '') return [];
    const kind = shortLine(textOf(raw.kind), MAX_KIND).replace(/[【】·]/g, '') || '爽点';
    const evidence = filledOf(raw.evidence);
    return [{ kind, level: toLevel(raw.level), note, ...(evidence ? { evidence } : {}) }];
  });
  return thrills.slice(0, MAX_THRILLS_PER_CHAPTER);
}

const isAdvance = (value: unknown): value is Advance =>
  value === 'main' || value === 'side' || value === 'none';

export function normalizeProgress(value: unknown): ChapterProgress | null {
  const { advance, node, note } = fieldsOf(value);
  if (!isAdvance(advance)) return null;
  return { advance, node: /^N\d+$/.test(textOf(node)) ? textOf(node) : null, note: field(note, 60) };
}

export function normalizeCharacterStates(value: unknown): CharacterState[] {
  const states = new Map<string, CharacterState>();
  for (const item of listOf(value)) {
    const raw = fieldsOf(item);
    const name = field(raw.name, 12);
    const state: CharacterState = {
      name,
      location: field(raw.location, 40),
      condition: field(raw.condition, 40),
      goal: field(raw.goal, 40),
      knows: field(raw.knows, 40),
      relation: field(raw.relation, 40),
    };
    const { name: _, ...changes } = state;
    if (name && !states.has(name) && Object.values(changes).some(Boolean)) states.set(name, state);
  }
  return [...states.values()].slice(0, MAX_CHARACTER_STATES);
}

export function normalizeOpenLoops(value: unknown): string[] {
  const loops = listOf(value).map((item) => field(isRecord(item) ? item.text : item, 60));
  return [...new Set(loops.filter(Boolean))].slice(0, MAX_OPEN_LOOPS);
}

function moodLevel(value: unknown): Level {
  const number = typeof value === 'string' ? (LABEL_LEVEL.get(value) ?? Number(value)) : value;
  if (typeof number !== 'number' || !Number.isFinite(number)) return 1;
  return Math.min(3, Math.max(1, Math.round(number))) as Level;
}

export function normalizeMood(value: unknown): ChapterMood | null {
  const raw = fieldsOf(value);
  const tone = MOOD_TONES.find((known) => known === raw.tone);
  return tone ? { tone, level: moodLevel(raw.level), note: field(raw.note, 60) } : null;
}

/** The id of a stage of the growth ladder. */
const STAGE_ID = /^[A-Za-z]{1,2}\d{1,3}$/;

function stageId(value: unknown): string | null {
  const id = textOf(value).trim();
  return STAGE_ID.test(id) ? id : null;
}

function normalizeBreakthrough(value: unknown): Breakthrough | null {
  const raw = fieldsOf(value);
  const from = stageId(raw.from);
  const to = stageId(raw.to);
  if (!from || !to || typeof raw.foreshadowed !== 'boolean') return null;
  return { from, to, foreshadowed: raw.foreshadowed, cost: field(raw.cost, 40) };
}

export const normalizeResourceList = (value: unknown): string[] =>
  listOf(value)
    .map((item) => field(item, 20))
    .filter(Boolean)
    .slice(0, GROWTH_LIST_MAX);

/** A record that says something; null for one that would be empty. */
export function growthOrNull(growth: GrowthFacts): GrowthFacts | null {
  const { gain, spend, hold } = growth.resources;
  const isEmpty =
    Object.keys(growth.positions).length === 0 &&
    growth.breakthrough === null &&
    gain.length + spend.length + hold.length === 0;
  return isEmpty ? null : growth;
}

export function normalizeGrowth(value: unknown): GrowthFacts | null {
  const raw = fieldsOf(value);
  const positions = Object.entries(fieldsOf(raw.positions)).flatMap(([axis, given]) => {
    const id = stageId(given);
    return /^[A-Za-z]{1,2}$/.test(axis) && id ? [[axis, id] as const] : [];
  });
  const { gain, spend, hold } = fieldsOf(raw.resources);
  return growthOrNull({
    positions: Object.fromEntries(positions),
    breakthrough: normalizeBreakthrough(raw.breakthrough),
    resources: {
      gain: normalizeResourceList(gain),
      spend: normalizeResourceList(spend),
      hold: normalizeResourceList(hold),
    },
  });
}

export function normalizeGrowthEvidence(value: unknown): GrowthEvidence | null {
  const raw = fieldsOf(value);
  const quote = (text: unknown) => head(textOf(text).trim(), 80);
  const evidence: GrowthEvidence = {
    positions: quote(raw.positions),
    breakthrough: quote(raw.breakthrough),
    resources: quote(raw.resources),
  };
  return Object.values(evidence).some(Boolean) ? evidence : null;
}
