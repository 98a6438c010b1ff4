/** Turns manuscript files into numbered chapters to choose from, and the chosen ones into chapter files. */

import { CN_NUM, cnToInt } from '../../common/numerals';
import type { TreeNode } from '../../common/records/node';
import { toLf } from '../../common/text';
import { chapterDraftPath } from '../book/layout';
import { chapterOfPath } from '../book/manuscript';
import { countWords } from '../chapter/text-units';
import { grouped } from '../state/amounts';
import { NUM_CLASS, splitManuscript } from './manuscript-split';

export interface ManuscriptFile {
  readonly name: string;
  readonly text: string;
}

export type ImportFlag = 'empty' | 'short' | 'long' | 'exists';

export interface ImportItem {
  /** Unique within a preview. */
  readonly key: string;
  readonly ch: number;
  readonly title: string;
  readonly volume: string;
  readonly text: string;
  readonly words: number;
  /** The file that it comes from. */
  readonly from: string;
  readonly flags: readonly ImportFlag[];
}

export interface ImportPreview {
  readonly items: readonly ImportItem[];
  /** "label": the headings' own numbers stand; "sequence": the chapters were numbered anew. */
  readonly mode: 'label' | 'sequence';
  readonly warnings: readonly string[];
  /** What stands before the first chapters and is not imported. */
  readonly preface: string;
}

export interface ImportWrite {
  readonly ch: number;
  readonly path: string;
  readonly text: string;
}

const SHORT_WORDS = 300;
const LONG_WORDS = 30_000;
/** A shorter text before the first chapter is not worth a warning. */
const PREFACE_WORDS = 200;

export const FLAG_LABEL: Readonly<Record<ImportFlag, string>> = {
  empty: '空章',
  short: '偏短',
  long: '偏长',
  exists: '章号已存在 · 跳过',
};

const digits = new RegExp(`[${CN_NUM}]+`, 'g');

/** A file name whose numerals sort by what they mean. */
const sortKey = (name: string): string =>
  name.replace(digits, (numeral) => String(cnToInt(numeral) ?? numeral));

const collator = new Intl.Collator('zh', { numeric: true });
export const natural = (one: string, other: string): number => collator.compare(sortKey(one), sortKey(other));

const baseName = (name: string): string => name.replace(/\.(?:txt|md|markdown)$/i, '');

const LABEL = `第[ \\t]*(${NUM_CLASS})[ \\t]*[章回节话]`;
const LABEL_ANYWHERE = new RegExp(LABEL);
const LABEL_AT_START = new RegExp(`^${LABEL}[ \\t]*[-_·、:：]*[ \\t]*`);

export function chapterNumOfFileName(name: string): number | null {
  const numeral = LABEL_ANYWHERE.exec(name)?.[1];
  return (numeral === undefined ? null : cnToInt(numeral)) ?? chapterOfPath(name);
}

export const titleOfFileName = (name: string): string =>
  baseName(name)
    .replace(LABEL_AT_START, '')
    .replace(/^[0-9]{1,5}[ \t]*[-_.、][ \t]*/, '')
    .trim();

export interface ChapterNumbering {
  readonly nums: readonly number[];
  readonly mode: ImportPreview['mode'];
  readonly warnings: readonly string[];
}

const GAPS_NAMED = 8;

/** The missing numbers, as many as it takes to know that there are more than can be named. */
function gapsIn(nums: readonly number[]): number[] {
  const gaps: number[] = [];
  for (const [at, num] of nums.entries()) {
    for (let missing = (nums[at - 1] ?? num) + 1; missing < num; missing++) {
      if (gaps.push(missing) > GAPS_NAMED) return gaps;
    }
  }
  return gaps;
}

function labelWarnings(nums: readonly number[]): string[] {
  const gaps = gapsIn(nums);
  const named = gaps.slice(0, GAPS_NAMED).join('、') + (gaps.length > GAPS_NAMED ? ' 等' : '');
  return [
    ...(gaps.length > 0
      ? [`原文章号不连续：缺第 ${named} 章（原稿里就没有，或标题写法没识别出来）；按原章号导入，不重排。`]
      : []),
    ...(nums[0]! > 1 ? [`原文从第 ${nums[0]} 章开始：按原章号导入。`] : []),
  ];
}

/** Keeps the chapters' own numbers where they rise; else numbers them in their order. */
export function numberChapters(nums: readonly (number | null)[], start = 1): ChapterNumbering {
  if (nums.length === 0) return { nums: [], mode: 'sequence', warnings: [] };
  const known = nums.filter((num): num is number => num !== null && num >= 1);
  const isWhole = known.length === nums.length;
  if (isWhole && known.every((num, at) => at === 0 || num > known[at - 1]!)) {
    return { nums: known, mode: 'label', warnings: labelWarnings(known) };
  }
  const repeats = new Set(known).size < known.length;
  const why = !isWhole
    ? '有的章标题里没有可识别的章号'
    : repeats
      ? '章号有重复（多卷书每卷重新数章号？）'
      : '章号不是递增的';
  return {
    nums: nums.map((_, at) => start + at),
    mode: 'sequence',
    warnings: [`${why}：已按出现顺序从第 ${start} 章起重新连续编号（共 ${nums.length} 章）。`],
  };
}

interface RawChapter {
  readonly words: number;
  readonly num: number | null;
  readonly title: string;
  readonly volume: string;
  readonly text: string;
  readonly from: string;
}

interface RawFile {
  readonly chapters: readonly RawChapter[];
  readonly preface: string;
}

/** A preview is built anew with every change of the book; its files stay the same. */
const known = new WeakMap<ManuscriptFile, RawFile>();

function chaptersOf(file: ManuscriptFile): RawFile {
  const found = known.get(file);
  if (found) return found;
  const { chapters, preface } = readChapters(file);
  const raw = { preface, chapters: chapters.map((each) => ({ ...each, words: countWords(each.text) })) };
  known.set(file, raw);
  return raw;
}

function readChapters({ name, text }: ManuscriptFile): {
  readonly chapters: readonly Omit<RawChapter, 'words'>[];
  readonly preface: string;
} {
  const { chapters, preface } = splitManuscript(text);
  const [only] = chapters;
  if (!only) {
    const whole = { num: chapterNumOfFileName(name), title: titleOfFileName(name), volume: '', from: name };
    return { chapters: [{ ...whole, text: toLf(text).trim() }], preface: '' };
  }
  if (chapters.length > 1) return { chapters: chapters.map((each) => ({ ...each, from: name })), preface };
  const chapter = {
    text: only.text,
    volume: '',
    from: name,
    num: only.num ?? chapterNumOfFileName(name),
    title: only.title || titleOfFileName(name),
  };
  return { chapters: [chapter], preface };
}

const flagsOf = (words: number, exists: boolean): ImportFlag[] => [
  ...(words === 0 ? (['empty'] as const) : words < SHORT_WORDS ? (['short'] as const) : []),
  ...(words > LONG_WORDS ? (['long'] as const) : []),
  ...(exists ? (['exists'] as const) : []),
];

interface ImportOptions {
  /** The first number when the chapters are numbered anew. */
  readonly start?: number;
  /** The chapters that the book has. */
  readonly existing?: ReadonlySet<number>;
}

export function buildImportItems(
  files: readonly ManuscriptFile[],
  { start = 1, existing = new Set() }: ImportOptions = {},
): ImportPreview {
  const splits = files.toSorted((one, other) => natural(one.name, other.name)).map(chaptersOf);
  const chapters = splits.flatMap((split) => split.chapters);
  const prefaces = splits.map(({ preface }) => preface).filter((text) => countWords(text) >= PREFACE_WORDS);
  const { nums, mode, warnings } = numberChapters(
    chapters.map(({ num }) => num),
    start,
  );
  const items = chapters.map(({ title, volume, text, words, from }, at): ImportItem => {
    const ch = nums[at]!;
    return {
      key: `${at}:${ch}`,
      ch,
      title,
      volume,
      text,
      words,
      from,
      flags: flagsOf(words, existing.has(ch)),
    };
  });
  const present = items.filter(({ flags }) => flags.includes('exists')).length;
  const preface = prefaces.join('\n\n');
  return {
    items,
    mode,
    preface,
    warnings: [
      ...warnings,
      ...(present > 0
        ? [`有 ${present} 章的章号在工作区里已经存在：会跳过，绝不覆盖（要换掉旧稿请先自己删掉那一章）。`]
        : []),
      ...(preface
        ? [
            `第一章之前有约 ${grouped(countWords(preface))} 字（简介 / 序 / 作者的话？）没有归入任何章，不会导入。`,
          ]
        : []),
    ],
  };
}

/** Whether a chapter may be written at all. */
export const isImportable = ({ flags }: Pick<ImportItem, 'flags'>): boolean =>
  !flags.includes('exists') && !flags.includes('empty');

export const defaultPicked = (items: readonly ImportItem[]): Set<string> =>
  new Set(items.filter(isImportable).map(({ key }) => key));

const chapterFileText = (ch: number, title: string, text: string): string =>
  `# 第${ch}章${title && ` ${title}`}\n\n${text.trim()}\n`;

export const planImportWrites = (
  items: readonly ImportItem[],
  dir: string,
  picked: ReadonlySet<string>,
): ImportWrite[] =>
  items
    .filter((item) => picked.has(item.key) && isImportable(item))
    .map(({ ch, title, text }) => ({
      ch,
      path: chapterDraftPath(dir, ch, title),
      text: chapterFileText(ch, title, text),
    }));

export interface WorkspaceTextFile {
  readonly path: string;
  readonly name: string;
  readonly id: string;
  readonly size: number;
}

const SOURCES_MAX = 200;

/** The text files of a book's folder that may hold a manuscript, the largest first. */
export function textFiles(tree: readonly TreeNode[] | null | undefined): WorkspaceTextFile[] {
  const walk = (nodes: unknown): WorkspaceTextFile[] =>
    Array.isArray(nodes)
      ? (nodes as readonly TreeNode[]).flatMap(({ type, path, name, id, size, children }) => {
          if (type === 'dir') return walk(children);
          const isSource = /\.(?:md|markdown|txt)$/i.test(name) && (size ?? 0) > 0;
          return isSource ? [{ path, name, id: id ?? '', size: size ?? 0 }] : [];
        })
      : [];
  return walk(tree)
    .sort((one, other) => other.size - one.size)
    .slice(0, SOURCES_MAX);
}

const MB = 1024 * 1024;
export const kb = (bytes: number): string =>
  bytes >= MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`;
