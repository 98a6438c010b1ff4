/** Market research before a new novel is begun: the form, the names of its files, and a topic for the planning. */

import type { RadarWishes } from '../../common/records/library';
import type { TreeNode } from '../../common/records/node';
import { head } from '../../common/text';
import { filesUnder } from '../../common/tree';
import { RADAR_DIR } from '../book/layout';
import { DAY, localDay } from '../state/time';
import type { RadarCandidate } from './radar-result';

export interface RadarInput extends RadarWishes {
  /** Charts and comments that the author pasted. */
  readonly material: string;
}

export const PLATFORMS: readonly string[] = [
  '不限平台',
  '番茄小说',
  '起点中文网',
  '晋江文学城',
  '七猫小说',
  '飞卢小说网',
  '纵横中文网',
];
export const CHANNELS: readonly string[] = ['不限', '男频', '女频'];

export const DEFAULT_RADAR_INPUT: RadarInput = {
  platform: PLATFORMS[0]!,
  channel: CHANNELS[0]!,
  genres: '',
  readers: '',
  length: '',
  avoid: '',
  ideas: '',
  material: '',
  allowWeb: false,
  count: 5,
};

/** The local date, YYYY-MM-DD. */
export const todayStr = (at = new Date()): string => localDay(at);

const FILE_DATE = /(\d{4})(\d{2})(\d{2})-(\d{2})(\d{2})(?:(\d{2})(\d{3}))?-雷达\.json$/;

/** When a result file says that it was made; nothing for a date that does not exist. */
export function radarDateOf(fileName: string): Date | null {
  const parts = FILE_DATE.exec(fileName)
    ?.slice(1)
    .map((part) => Number(part ?? 0));
  if (!parts) return null;
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, ms = 0] = parts;
  const date = new Date(year, month - 1, day, hour, minute, second, ms);
  const isReal =
    date.getFullYear() === year &&
    date.getMonth() === month - 1 &&
    date.getDate() === day &&
    date.getHours() === hour &&
    date.getMinutes() === minute &&
    date.getSeconds() === second;
  return isReal ? date : null;
}

/** Whole days since the newest result. */
export function daysSinceLast(fileNames: readonly string[], now = Date.now()): number | null {
  const times = fileNames.flatMap((name) => radarDateOf(name)?.getTime() ?? []);
  if (times.length === 0) return null;
  return Math.max(0, Math.floor((now - Math.max(...times)) / DAY));
}

export interface RadarFile {
  readonly name: string;
  readonly path: string;
}

export const newestFirst = (files: readonly RadarFile[]): RadarFile[] =>
  [...files].sort((a, b) => b.name.localeCompare(a.name));

/** The result files in a book's tree, the newest first. */
export const radarFiles = (tree: readonly TreeNode[]): RadarFile[] =>
  newestFirst(filesUnder(tree, RADAR_DIR).filter(({ name }) => name.endsWith('-雷达.json')));

interface TopicSeed {
  readonly title: string;
  readonly hint: string;
}

/** A candidate as the planning of a new novel takes it. */
export function seedFromCandidate(candidate: RadarCandidate): TopicSeed {
  const { title, genre, logline, hook, readers, differentiator, risks } = candidate;
  const parts = [
    ['题材', genre],
    ['一句话卖点', logline],
    ['开篇钩子', hook],
    ['目标读者', readers],
    ['差异点', differentiator],
    ['要规避的风险', risks.join('；')],
  ];
  const hint = parts.flatMap(([label, text]) => (text ? `${label}：${text}` : [])).join('｜');
  return { title: head(title.trim(), 40), hint: head(hint, 600) };
}
