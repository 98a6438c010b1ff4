/** Limits of what authors and assistants write. A failure names the value and what is wrong with it. */

import { type Fields, isRecord } from '../../common/values';
import { extractAgentJson } from '../book/agent-json';

/** Characters as an author counts them: one outside the basic plane is one, too. */
export const lengthOf = (text: string): number => [...text].length;

export const fail = (message: string): never => {
  throw new Error(message);
};

export const recordIn = (name: string, value: unknown): Fields =>
  isRecord(value) ? value : fail(`${name}格式不正确`);

/** The trimmed text. */
export function textIn(name: string, value: unknown, min: number, max: number): string {
  if (typeof value !== 'string') return fail(`${name}应为文字`);
  const text = value.trim();
  const length = lengthOf(text);
  return length >= min && length <= max ? text : fail(`${name}应为 ${min}–${max} 字`);
}

/** The trimmed texts, each of one character at least. */
export function listIn(name: string, value: unknown, min: number, max: number, chars: number): string[] {
  if (!Array.isArray(value) || value.length < min || value.length > max) {
    return fail(`${name}应有 ${min}–${max} 项`);
  }
  return value.map((item) => textIn(name, item, 1, chars));
}

export interface Choice {
  readonly options: readonly string[];
  /** Index of the chosen option. */
  readonly chosen: number;
}

export function choiceIn(name: string, value: unknown, count: number, chars: number): Choice {
  const raw = recordIn(name, value);
  const options = listIn(name, raw.options, 1, count, chars);
  const { chosen } = raw;
  const isChosen = isWhole(chosen, 0, options.length - 1);
  return isChosen ? { options, chosen } : fail(`${name}所选下标无效`);
}

export const isWhole = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max;

export function oneOf<Value>(values: readonly Value[], value: unknown, message: string): Value {
  return values.includes(value as Value) ? (value as Value) : fail(message);
}

/* What an assistant has written: here a missing text has no length either. */

export function parseJson(text: string, message: string): unknown {
  try {
    return extractAgentJson(text);
  } catch {
    return fail(message);
  }
}

export const writtenRecord = (name: string, value: unknown): Fields =>
  isRecord(value) ? value : fail(`${name}格式无效`);

export const writtenText = (name: string, value: unknown, min: number, max: number): string =>
  textIn(name, typeof value === 'string' ? value : fail(`${name}应为 ${min}–${max} 字`), min, max);
