import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../common/errors';
import type { Annotation } from '../../common/records/annotation';
import type { TrafficToday, UsageLifetime, UsageToday } from '../../common/records/usage';
import { ANNOTATION_EVENTS } from '../documents/annotation-model';
import { useApp } from '../state/app-store';
import { onBackOnline } from '../state/back-online';
import { BACKGROUND, fetchPages, invoke, on } from '../state/request';
import type { TodoCounts } from './dashboard-book';

const FEED_SIZE = 8;
const PUSH_SETTLES_MS = 800;

export interface DashboardData {
  readonly traffic: TrafficToday | null;
  readonly usage: UsageToday | null;
  readonly counts: TodoCounts | null;
  readonly lifetime: UsageLifetime | null;
  /** "unavailable": the service has no such figures. */
  readonly lifetimeFailure: 'unavailable' | 'error' | null;
  readonly feed: readonly Annotation[];
  readonly feedLoading: boolean;
  readonly feedFailed: boolean;
  readonly loading: boolean;
  /** Why the figures of the last load that the user asked for could not be read. */
  readonly error: string | null;
}

const NOTHING: DashboardData = {
  traffic: null,
  usage: null,
  counts: null,
  lifetime: null,
  lifetimeFailure: null,
  feed: [],
  feedLoading: true,
  feedFailed: false,
  loading: true,
  error: null,
};

interface LoadOptions {
  readonly background?: boolean;
}

type Group = 'feed' | 'today' | 'lifetime';

/** The account's figures and annotations, read anew when the service tells of a change. */
export function useDashboard(): DashboardData & { loadAll(options?: LoadOptions): Promise<void> } {
  const [data, setData] = useState(NOTHING);
  const isShown = useRef(false);
  const asked = useRef(0);
  const answered = useRef<Record<Group, number>>({ feed: 0, today: 0, lifetime: 0 });
  const inFront = useRef(0);
  const isIncomplete = useRef(false);

  const loadAll = useCallback(async ({ background = false }: LoadOptions = {}) => {
    asked.current += 1;
    const own = asked.current;
    const options = { background };
    const set = (change: Partial<DashboardData>) => setData((now) => ({ ...now, ...change }));
    /** Loads may overlap: what an earlier one brings never replaces what a later one has brought. */
    const take = (group: Group, change: Partial<DashboardData>) => {
      if (!isShown.current || own < answered.current[group]) return;
      answered.current[group] = own;
      set(change);
    };
    const count = async (status: 'pending' | 'waiting_user') =>
      (await fetchPages('annotation:mine', { status }, 1, 1, options)).total ?? 0;

    if (!background) {
      inFront.current += 1;
      set({ loading: true, feedLoading: true });
    }
    void fetchPages('annotation:mine', {}, FEED_SIZE, FEED_SIZE, options).then(
      ({ items }) => take('feed', { feed: items, feedFailed: false, feedLoading: false }),
      () => {
        isIncomplete.current = true;
        take('feed', { feedFailed: true, feedLoading: false });
      },
    );
    const lifetime = invoke('agent:usage-lifetime', undefined, options).then(
      (record) => take('lifetime', { lifetime: record, lifetimeFailure: null }),
      (failure) => {
        const isMissing = messageOf(failure).includes('接口不存在');
        take('lifetime', { lifetime: null, lifetimeFailure: isMissing ? 'unavailable' : 'error' });
      },
    );
    try {
      const [traffic, usage, pending, waiting] = await Promise.all([
        invoke('traffic:today', undefined, options),
        invoke('agent:usage-today', undefined, options),
        count('pending'),
        count('waiting_user'),
      ]);
      take('today', { traffic, usage, counts: { pending, waiting }, error: null });
    } catch (failure) {
      isIncomplete.current = true;
      if (!background && isShown.current && own > answered.current.today) {
        set({ error: messageOf(failure) || '读取失败' });
        useApp.getState().handleError(failure);
      }
    }
    await lifetime;
    if (background) return;
    inFront.current -= 1;
    if (inFront.current === 0) set({ loading: false });
  }, []);

  useEffect(() => {
    isShown.current = true;
    let timer = 0;
    const unsubscribe = on('ws:event', ({ t }) => {
      if (!ANNOTATION_EVENTS.includes(t)) return;
      window.clearTimeout(timer);
      timer = window.setTimeout(() => void loadAll(BACKGROUND), PUSH_SETTLES_MS);
    });
    const unwatch = onBackOnline(() => {
      if (!isIncomplete.current) return;
      isIncomplete.current = false;
      void loadAll(BACKGROUND);
    });
    void loadAll();
    return () => {
      isShown.current = false;
      unsubscribe();
      unwatch();
      window.clearTimeout(timer);
    };
  }, [loadAll]);

  return { ...data, loadAll };
}
