/** The files in which the assistant leaves a plan or the check of one. */

import { head } from '../../common/text';
import { fieldsOf, isRecord, listOf, textOf } from '../../common/values';
import { extractAgentJson, isPending } from './agent-json';
import { normalizePlan } from './hook-plan';
import type { HookPlan } from './plan-rows';

/** What a result file holds while the assistant works. */
export const PENDING_STUB = JSON.stringify({ pending: true }, null, 2);

interface PlanCheckIssue {
  readonly level: 'warn' | 'info';
  /** The row that it is about, in the assistant's words. */
  readonly where: string;
  readonly text: string;
}

export interface PlanCheckResult {
  readonly verdict: 'ok' | 'needs_work';
  readonly issues: readonly PlanCheckIssue[];
}

type Unread = { readonly kind: 'none' | 'pending' } | { readonly kind: 'bad'; readonly message: string };

export type PlanDraftRead =
  | Unread
  | {
      readonly kind: 'ok';
      readonly plan: HookPlan;
      /** Advice on planted hooks, still to be matched with the ledger. */
      readonly dueRaw: readonly unknown[];
    };
type PlanCheckRead = Unread | { readonly kind: 'ok'; readonly result: PlanCheckResult };

const ISSUES_MAX = 20;

export function normalizeCheck(raw: unknown): PlanCheckResult {
  const { issues: found, verdict } = fieldsOf(raw);
  const issues = listOf(found)
    .map(fieldsOf)
    .map(
      ({ level, where, text }): PlanCheckIssue => ({
        level: level === 'info' ? 'info' : 'warn',
        where: head(textOf(where).trim(), 40) || '整体',
        text: head(textOf(text).trim(), 200),
      }),
    )
    .filter(({ text }) => text !== '')
    .slice(0, ISSUES_MAX);
  const isFine = verdict === 'ok' ? issues.every(({ level }) => level === 'info') : issues.length === 0;
  return { verdict: isFine && verdict !== 'needs_work' ? 'ok' : 'needs_work', issues };
}

const bad = (message: string): Unread => ({ kind: 'bad', message });

/** The value in a result file, once there is one. */
function readResult<Result>(text: string | null, read: (value: unknown) => Result | Unread): Result | Unread {
  if (text === null || text.trim() === '') return { kind: 'none' };
  if (isPending(text)) return { kind: 'pending' };
  let value: unknown;
  try {
    value = extractAgentJson(text);
  } catch {
    return bad('助手写的不是合法 JSON');
  }
  return read(value);
}

export const parseDraftText = (text: string | null): PlanDraftRead =>
  readResult<PlanDraftRead>(text, (value) => {
    const plan = normalizePlan(value);
    const dueRaw = listOf(fieldsOf(value).dueSuggestions);
    const isEmpty = [plan.hooks, plan.thrills, dueRaw].every(({ length }) => length === 0);
    if (isEmpty) return bad('结果里没有找到伏笔或爽点（需要 {"hooks":[…],"thrills":[…]}）');
    return { kind: 'ok', plan, dueRaw };
  });

export const parseCheckText = (text: string | null): PlanCheckRead =>
  readResult<PlanCheckRead>(text, (value) => {
    const isCheck = isRecord(value) && (Array.isArray(value.issues) || typeof value.verdict === 'string');
    if (!isCheck) return bad('结果里没有找到检查结论（需要 {"verdict":…,"issues":[…]}）');
    return { kind: 'ok', result: normalizeCheck(value) };
  });
