import { useEffect, useRef } from 'react';
import { on } from '../state/request';
import { extractAgentJson } from './agent-json';

/** A result file that an assistant was asked to write, as it stood when the work was handed over. */
export interface PlanWaitRecord {
  readonly path: string;
  /** Fingerprint of the file's trimmed text; of the empty text when there was no file. */
  readonly baseHash: number;
  /** What the screen's editing box held. */
  readonly productAtSend: string;
  readonly at: number;
  /** Fingerprint of the text that the work is about, where a result says nothing of any other. */
  readonly about?: number;
}

export const PLAN_WAIT_MAX_AGE = 6 * 60 * 60 * 1000;
const POLL_MS = 4_000;

/** 32 bits that tell one text from another. */
export function textFingerprint(text: string): number {
  let hash = 5381;
  for (let at = 0; at < text.length; at += 1) {
    hash = (Math.imul(hash, 33) ^ text.charCodeAt(at)) >>> 0;
  }
  return hash;
}

type ReadFile = (workspaceId: string, path: string) => Promise<string | null>;

interface HandOver {
  readonly workspaceId: string;
  readonly path: string;
  readonly product: string;
}

/**
 * Records the result file before the work is handed over. `readFile` answers null for a missing file and
 * fails for one that could not be read, and then so does this: without its old text nobody could tell it
 * from a new result.
 */
export async function recordHandOver(
  { workspaceId, path, product }: HandOver,
  readFile: ReadFile,
  now = Date.now(),
): Promise<PlanWaitRecord> {
  const before = (await readFile(workspaceId, path)) ?? '';
  return { path, baseHash: textFingerprint(before.trim()), productAtSend: product, at: now };
}

export const isWaitOver = (record: PlanWaitRecord, now = Date.now()): boolean =>
  now - record.at >= PLAN_WAIT_MAX_AGE;

function parseRecord(json: string): PlanWaitRecord | null {
  try {
    const { path, baseHash, productAtSend, at, about } = JSON.parse(json) as Record<string, unknown>;
    const isRecord =
      typeof path === 'string' &&
      typeof baseHash === 'number' &&
      typeof productAtSend === 'string' &&
      typeof at === 'number';
    if (!isRecord) return null;
    return { path, baseHash, productAtSend, at, ...(typeof about === 'number' ? { about } : {}) };
  } catch {
    return null;
  }
}

type WaitStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** Remembers waits over a restart; a storage that refuses loses only that. */
export function makePlanWaitStore(storage: WaitStorage) {
  const keyOf = (workspaceId: string, waitId: string) => `nimbra.planwait.${workspaceId}.${waitId}`;
  const attempt = <Answer>(act: () => Answer): Answer | null => {
    try {
      return act();
    } catch {
      return null;
    }
  };
  const clear = (workspaceId: string, waitId: string): void => {
    attempt(() => storage.removeItem(keyOf(workspaceId, waitId)));
  };
  return {
    clear,
    save(workspaceId: string, waitId: string, record: PlanWaitRecord): void {
      attempt(() => storage.setItem(keyOf(workspaceId, waitId), JSON.stringify(record)));
    },
    read(workspaceId: string, waitId: string, now = Date.now()): PlanWaitRecord | null {
      const json = attempt(() => storage.getItem(keyOf(workspaceId, waitId)));
      if (json === null) return null;
      const record = parseRecord(json);
      if (record && !isWaitOver(record, now)) return record;
      clear(workspaceId, waitId);
      return null;
    },
  };
}

export type WaitVerdict =
  | { readonly kind: 'waiting' }
  | { readonly kind: 'adopt'; readonly text: string }
  /** There is a new result, but the user has changed the box meanwhile. */
  | { readonly kind: 'manual' };

export function verdictOf(file: string | null, record: PlanWaitRecord, product: string): WaitVerdict {
  const text = file?.trim() ?? '';
  if (!text || textFingerprint(text) === record.baseHash) return { kind: 'waiting' };
  const untouched = product.trim() === record.productAtSend.trim();
  return untouched ? { kind: 'adopt', text } : { kind: 'manual' };
}

export type WaitAction =
  | { readonly kind: 'wait' }
  | { readonly kind: 'fill'; readonly text: string }
  | { readonly kind: 'manual' }
  | { readonly kind: 'unreadable'; readonly text: string; readonly error: string };

interface ProbeView {
  readonly productNow: string;
  /** The assistant's turn has ended, or the user asked: what is there now counts. */
  readonly final: boolean;
  /** None when the result is usable, else what is wrong with it. */
  readonly check: (text: string) => string | null;
}

const JSON_RESULT_PENDING = '助手仍在生成结果，请稍候';

/** What a screen does with the result file as a probe found it. */
export function agentWaitAction(file: string | null, record: PlanWaitRecord, view: ProbeView): WaitAction {
  const verdict = verdictOf(file, record, view.productNow);
  if (verdict.kind === 'waiting') return { kind: 'wait' };
  const text = file!.trim();
  const error = view.check(text);
  if (error === JSON_RESULT_PENDING) return { kind: 'wait' };
  if (verdict.kind === 'manual') return { kind: 'manual' };
  if (error === null) return { kind: 'fill', text };
  return view.final ? { kind: 'unreadable', text, error } : { kind: 'wait' };
}

export type ProbeMode = 'poll' | 'done' | 'manual';

/** Probes for the result while there is a wait: at once, every few seconds, and at the end of each chat turn. */
export function useAgentResultWait(wait: object | null, probe: (mode: ProbeMode) => void): void {
  const latest = useRef(probe);
  useEffect(() => {
    latest.current = probe;
  });
  useEffect(() => {
    if (!wait) return;
    latest.current('poll');
    const unsubscribe = on('agent:chat-event', ({ event }) => {
      if (event.type === 'done') latest.current('done');
    });
    const timer = setInterval(() => latest.current('poll'), POLL_MS);
    return () => {
      unsubscribe();
      clearInterval(timer);
    };
  }, [wait]);
}

/** The object in an agent's JSON result; fails with what is wrong. */
export function parseAgentResultJson(text: string): Readonly<Record<string, unknown>> {
  const value = extractAgentJson(text);
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('JSON 不是「结果对象」');
  }
  if ((value as { pending?: unknown }).pending === true) throw new Error(JSON_RESULT_PENDING);
  if (Object.keys(value).length === 0) throw new Error('JSON 里没有任何结果内容');
  return value as Record<string, unknown>;
}

/** The check of a screen whose result is a JSON object. */
export function jsonResultUsable(text: string): string | null {
  try {
    parseAgentResultJson(text);
    return null;
  } catch (error) {
    return (error as Error).message || '读不出来';
  }
}
