/** How a hosted book stands, as the phone shows it without reaching into the book's folder. */

import type { RunMode } from '../../common/records/writing-job';
import type { BookStats } from '../book/book-stats';
import { growthBanners, growthPromptsOf } from '../book/growth-banners';
import { DRIFT_WARN, MOOD_STREAK_WARN, thrillAdvice } from '../book/ledger-stats';
import { growthCardLines, type NextAction, nextActionOf } from '../book/next-action';
import type { BookResources } from '../book/resources';
import { type BookTodo, todosOf } from '../book/todos';
import { progressOf, type RunState } from '../oneclick/job-run';
import { modeOf, type OneClickJob, type OneClickRun } from '../oneclick/run-model';
import { localDay } from '../state/time';
import { type ResourceBlock, resourceBlock } from './resource-block';

const COCKPIT_VERSION = 1;
/** A snapshot must stay below so many characters. */
export const COCKPIT_TOTAL_MAX = 15_000;
const UNSETTLED_SHOWN = 20;

type GrowthAction = 'review' | 'detail';

interface JobRow extends Pick<OneClickJob, 'title' | 'status' | 'note' | 'skills'> {}

interface CockpitRun {
  readonly mode: RunMode;
  readonly state: RunState;
  readonly done: number;
  readonly total: number;
  readonly current: string | null;
  readonly pause: string | null;
  /** With the mode it tells the phone which run this is. */
  readonly startedAt: number;
  readonly finishedAt?: number;
  readonly currentChapter: number | null;
  readonly currentKind: string | null;
  /** The first to go when the snapshot is too long. */
  readonly jobs?: readonly JobRow[];
}

export interface CockpitSnapshot {
  readonly v: typeof COCKPIT_VERSION;
  readonly generatedAt: string;
  readonly book: string;
  readonly chapters: number;
  readonly currentChapter: number;
  readonly words: number;
  readonly settledCount: number;
  readonly unsettled: readonly number[];
  readonly pendingSettle: readonly number[];
  readonly next: NextAction;
  readonly alerts: readonly string[];
  readonly hooks: {
    readonly planted: number;
    readonly attention: number;
    readonly dueNext: number;
    readonly resolved: number;
  };
  readonly anchor: {
    readonly has: boolean;
    readonly version: number;
    readonly currentNode: string | null;
  } | null;
  readonly growth: { readonly lines: readonly string[]; readonly actions: readonly GrowthAction[] } | null;
  readonly oneClick: CockpitRun | null;
  readonly todos: readonly Pick<BookTodo, 'kind' | 'text' | 'priority'>[];
  /** At most one of these three. */
  readonly resourcesReadFailed?: true;
  readonly resourcesEntryLimit?: number;
  readonly resources?: ResourceBlock;
  /** From each stage to the model that serves it. */
  readonly assistantRoutes?: Readonly<Record<string, string | null>>;
}

interface CockpitInput {
  readonly book: string;
  readonly stats: BookStats;
  readonly run: OneClickRun | null;
  /** In ms. */
  readonly now: number;
}

export function cockpitSnapshot({ book, stats, run, now }: CockpitInput): CockpitSnapshot {
  const { chapters, currentChapter, words, settledCount, hooks, anchor, growth } = stats;
  const todos = todosOf([{ id: stats.workspaceId, title: book, stats, host: { kind: 'local', path: '' } }]);
  return {
    v: COCKPIT_VERSION,
    generatedAt: new Date(now).toISOString(),
    book,
    chapters,
    currentChapter,
    words,
    settledCount,
    unsettled: stats.unsettled.slice(0, UNSETTLED_SHOWN),
    pendingSettle: stats.pendingSettle.map(({ chapter }) => chapter),
    next: nextActionOf(stats),
    alerts: alertsOf(stats),
    hooks: {
      planted: hooks.planted,
      attention: hooks.attention.length,
      dueNext: hooks.dueNext.length,
      resolved: hooks.resolved,
    },
    anchor: anchor.known
      ? { has: anchor.has, version: anchor.version, currentNode: nodeText(anchor.currentNode) }
      : null,
    growth: growth.has
      ? { lines: growthCardLines(growth, currentChapter), actions: growthActionsOf(stats, book, now) }
      : null,
    oneClick: run && runOf(run),
    todos: todos.map(({ kind, text, priority }) => ({ kind, text, priority })),
  };
}

const nodeText = (node: BookStats['anchor']['currentNode']) => node && `${node.id} · ${node.text}`;

function alertsOf({ hooks, progress, mood, thrills, thrillsKnown, growth }: BookStats): string[] {
  const advice = thrillsKnown && thrillAdvice(thrills);
  return [
    ...(hooks.attention.length > 0 ? [`${hooks.attention.length} 条伏笔该收了`] : []),
    ...(progress.stalledStreak >= DRIFT_WARN ? [`主线：连续 ${progress.stalledStreak} 章未推进`] : []),
    ...(mood.streak >= MOOD_STREAK_WARN ? [`情绪：连续 ${mood.streak} 章「${mood.streakTone}」`] : []),
    ...(advice ? [advice] : []),
    ...(growth.has ? growthBanners(growth).map(({ text }) => text) : []),
  ];
}

/** What the assistant can do for the book's growth ladder now. */
function growthActionsOf(stats: BookStats, title: string, now: number): GrowthAction[] {
  if (!stats.growth.has) return [];
  const { review, detail } = growthPromptsOf(stats, title, localDay(new Date(now)));
  return [
    ...(stats.growth.stale && review ? (['review'] as const) : []),
    ...(detail ? (['detail'] as const) : []),
  ];
}

function runOf(run: OneClickRun): CockpitRun {
  const { done, total, current } = progressOf(run);
  return {
    mode: modeOf(run),
    state: run.state,
    done,
    total,
    current: current?.title ?? null,
    pause: run.state === 'paused' ? (run.pause?.message ?? '') : null,
    startedAt: run.startedAt,
    ...(run.finishedAt ? { finishedAt: run.finishedAt } : {}),
    currentChapter: current?.ch ?? null,
    currentKind: current?.kind ?? null,
    jobs: run.jobs.map(({ title, status, note, skills }) => ({
      title,
      status,
      ...(note ? { note } : {}),
      ...(skills?.length ? { skills } : {}),
    })),
  };
}

// What there is room for.

/** As the file holds it. */
const lengthOf = (snapshot: CockpitSnapshot) => JSON.stringify(snapshot, null, 2).length;
const fits = (snapshot: CockpitSnapshot) => lengthOf(snapshot) < COCKPIT_TOTAL_MAX;

function withoutJobs(base: CockpitSnapshot): CockpitSnapshot {
  if (!base.oneClick) return base;
  const { jobs: _, ...oneClick } = base.oneClick;
  return { ...base, oneClick };
}

/** The snapshot with as much of the digest as there is room for. */
function withResources(
  base: CockpitSnapshot,
  block: ResourceBlock | null,
  max = COCKPIT_TOTAL_MAX - 1,
): CockpitSnapshot {
  if (!block) return base;
  const shorter: Partial<ResourceBlock>[] = [
    {},
    { chapters: [] },
    { tension: [] },
    { places: [] },
    { relations: block.relations.slice(0, 12) },
    { characters: block.characters.slice(0, 6) },
  ];
  let resources = block;
  for (const cut of shorter) {
    resources = { ...resources, ...cut };
    const snapshot = { ...base, resources };
    if (lengthOf(snapshot) <= max) return snapshot;
  }
  return base;
}

/** Adds what is known of the book's resources, or why nothing is. */
export function snapshotWithResourceStatus(
  base: CockpitSnapshot,
  resources: BookResources | null,
  isFresh: boolean,
  readFailed: boolean,
): CockpitSnapshot {
  const slim = withoutJobs(base);
  const start = fits(base) ? base : slim;
  const flagged = (flag: Partial<CockpitSnapshot>) =>
    [start, slim].map((snapshot) => ({ ...snapshot, ...flag })).find(fits) ?? slim;

  const known = resources?.filesKnown ? resources : null;
  if (readFailed || known?.canonReadFailed || known?.fileReadFailed) {
    return flagged({ resourcesReadFailed: true });
  }
  if (known?.canonLimited) return flagged({ resourcesEntryLimit: known.canonLimited.limit });
  const block = known && isFresh ? resourceBlock(known) : null;
  const whole = withResources(start, block);
  return block && !whole.resources && start.oneClick?.jobs ? withResources(slim, block) : whole;
}
