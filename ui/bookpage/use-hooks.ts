import { useEffect, useState } from 'react';
import { BACKGROUND, invoke } from '../state/request';
import { type HookItem, readHookItems } from './hook-lines';
import type { BookTabContext } from './tab-context';

export interface HookState {
  readonly hooks: readonly HookItem[];
  readonly loading: boolean;
  readonly error: string;
}

/** The book's hooks, read again with every new reading of the book. */
export function useHooks({ workspaceId, res, stats }: BookTabContext): HookState {
  const [state, setState] = useState<HookState>({ hooks: [], loading: true, error: '' });
  const loadedAt = res?.loadedAt;
  // biome-ignore lint/correctness/useExhaustiveDependencies: new resources or statistics ask for another reading.
  useEffect(() => {
    let isCurrent = true;
    const update = (patch: Partial<HookState>) => {
      if (isCurrent) setState((before) => ({ ...before, ...patch }));
    };
    update({ loading: true, error: '' });
    invoke('hooks:list', { workspaceId }, BACKGROUND)
      .then(readHookItems)
      .then(
        (hooks) => update({ hooks, loading: false }),
        () => update({ loading: false, error: '伏笔读取失败，点页面右上角刷新重试' }),
      );
    return () => {
      isCurrent = false;
    };
  }, [workspaceId, loadedAt, stats]);
  return state;
}
