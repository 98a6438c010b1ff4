/** The foreshadowing ledger as the book page reads it, and how each kind of hook stands. */

import type { HookDto, HookKind, HookStatus } from '../../common/records/hooks';
import { HOOK_KIND_LABEL, HOOK_KINDS } from '../book/plan-rows';

export interface HookItem extends Omit<HookDto, 'status' | 'kind' | 'detail' | 'entryIds'> {
  readonly detail: string;
  readonly kind: string;
  readonly status: string;
  readonly entryIds: readonly string[];
}

const HOOK_STATUS: Readonly<Record<HookStatus, string>> = {
  planned: '计划中',
  planted: '悬置中',
  resolved: '已回收',
  abandoned: '放弃',
};

export const hookStatusText = (status: string): string => HOOK_STATUS[status as HookStatus] ?? status;

const isText = (value: unknown) => typeof value === 'string';

/** The service leaves out what a hook does not have. */
function readHook(value: unknown): HookItem | null {
  if (typeof value !== 'object' || value === null) return null;
  const hook = value as HookDto;
  const { id, title, status, plantedChapter } = hook;
  const [detail, kind, entryIds] = [hook.detail ?? '', hook.kind ?? 'plot', hook.entryIds ?? []];
  const isSound =
    [id, title, status, detail, kind].every(isText) &&
    (plantedChapter == null || Number.isFinite(plantedChapter)) &&
    Array.isArray(entryIds) &&
    entryIds.every(isText);
  return isSound ? { ...hook, detail, kind, entryIds } : null;
}

/** The hooks of an answer; a single unsound one refuses all of it. */
export function readHookItems(answer: unknown): HookItem[] {
  const items = (answer as { items?: unknown } | null | undefined)?.items;
  const hooks = Array.isArray(items) ? items.map(readHook) : [null];
  return hooks.map((hook) => {
    if (!hook) throw new Error('伏笔列表数据格式错误');
    return hook;
  });
}

export interface HookKindLine extends Readonly<Record<HookStatus, number>> {
  readonly kind: HookKind;
  readonly label: string;
  /** Of those that were planted, how many in a hundred are paid off. */
  readonly pct: number | null;
  /** The chapter of the oldest hook that is still open. */
  readonly oldestPlanted: number | null;
}

export function hookLines(hooks: readonly HookItem[]): HookKindLine[] {
  const kindOf = ({ kind }: HookItem) => HOOK_KINDS.find((known) => known === kind) ?? 'plot';
  return HOOK_KINDS.flatMap((kind): HookKindLine[] => {
    const own = hooks.filter((hook) => kindOf(hook) === kind);
    if (own.length === 0) return [];
    const count = (status: HookStatus) => own.filter((hook) => hook.status === status).length;
    const [planted, resolved] = [count('planted'), count('resolved')];
    const open = own.flatMap(({ status, plantedChapter }) =>
      status === 'planted' && plantedChapter != null ? [plantedChapter] : [],
    );
    return [
      {
        kind,
        label: HOOK_KIND_LABEL[kind],
        planned: count('planned'),
        planted,
        resolved,
        abandoned: count('abandoned'),
        pct: planted + resolved > 0 ? Math.round((resolved / (planted + resolved)) * 100) : null,
        oldestPlanted: open.length > 0 ? Math.min(...open) : null,
      },
    ];
  }).sort((a, b) => b.planted - a.planted);
}
