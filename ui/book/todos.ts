import type { HostState } from '../state/host-state';
import type { BookStats } from './book-stats';
import { thrillAdvice } from './ledger-stats';
import { REBUILD_SUGGEST, unfinishedPlan } from './next-action';
import { bookStatsReadFailures } from './stats-failures';

/** Lower is more urgent. */
const PRIORITY = {
  pending: -1,
  rebuild: 0,
  settle: 1,
  hooks: 2,
  dueNext: 3,
  thrill: 4,
  plan: 5,
  first: 6,
  host: 9,
} as const;

type BookTodoKind = keyof typeof PRIORITY;

/** Where a to-do is done. */
export interface TodoTarget {
  readonly route: string;
  readonly mode?: string;
  /** A settlement that waits for the author. */
  readonly settle?: { readonly path: string; readonly chapter: number };
}

export interface BookTodo {
  readonly bookId: string;
  readonly bookTitle: string;
  readonly kind: BookTodoKind;
  readonly text: string;
  readonly priority: number;
  readonly target: TodoTarget | null;
}

interface TodoBook {
  readonly id: string;
  readonly title: string;
  readonly stats: BookStats | null | undefined;
  readonly host: HostState;
}

type Row = readonly [kind: BookTodoKind, text: string, target: TodoTarget | null];

const PER_BOOK = 3;

const firstThree = (chapters: readonly number[], rest: string) =>
  `第 ${chapters.slice(0, 3).join('、')} 章${rest}${chapters.length > 3 ? `（共 ${chapters.length} 章）` : ''}`;

function rowsOf(stats: BookStats, host: HostState): Row[] {
  const { pendingSettle, hooks, thrills, thrillsKnown, chapters, canonCount } = stats;
  const rows: Row[] = [];
  const unsettled = stats.unsettled.filter((ch) => !pendingSettle.some(({ chapter }) => chapter === ch));
  const [waiting] = pendingSettle;
  if (waiting) {
    const text = firstThree(
      pendingSettle.map(({ chapter }) => chapter),
      '的结算结果已写好，等你确认',
    );
    const settle = { path: waiting.path, chapter: waiting.chapter };
    rows.push(['pending', text, { route: 'settle', mode: 'single', settle }]);
  }
  if (unsettled.length >= REBUILD_SUGGEST) {
    const text = `${unsettled.length} 章没结算：用导入重建一次补上`;
    rows.push(['rebuild', text, { route: 'settle', mode: 'batch' }]);
  } else if (unsettled.length > 0) {
    rows.push(['settle', firstThree(unsettled, '写完了还没结算'), { route: 'settle', mode: 'single' }]);
  }
  if (hooks.attention.length > 0) {
    rows.push(['hooks', `${hooks.attention.length} 条伏笔该收了`, { route: 'write', mode: 'hooks' }]);
  }
  if (hooks.dueNext.length > 0) {
    rows.push(['dueNext', `下一章计划要收 ${hooks.dueNext.length} 条伏笔`, { route: 'chapter' }]);
  }
  const advice = thrillsKnown && thrillAdvice(thrills);
  if (advice) rows.push(['thrill', advice, { route: 'chapter' }]);
  if (chapters === 0 && !bookStatsReadFailures(stats).includes('knowledge:bases')) {
    const plan = unfinishedPlan(stats) || (canonCount === 0 && '还没立项');
    rows.push(
      plan
        ? ['plan', plan, { route: 'write', mode: 'plan' }]
        : ['first', '设定已就绪：开始写第 1 章', { route: 'chapter' }],
    );
  }
  if (host.kind === 'remote') rows.push(['host', `文件在「${host.deviceName}」上，要在那台电脑上写`, null]);
  if (host.kind === 'unbound') rows.push(['host', '还没有电脑托管这本书：请先绑定本地文件夹', null]);
  return rows;
}

const byPriority = (one: BookTodo, other: BookTodo) => one.priority - other.priority;

/** What waits in several books, the most urgent first; equals keep the order of the books. */
export function todosOf(books: readonly TodoBook[]): BookTodo[] {
  return books
    .flatMap(({ id, title, stats, host }) =>
      (stats ? rowsOf(stats, host) : [])
        .map(
          ([kind, text, target]): BookTodo => ({
            bookId: id,
            bookTitle: title,
            kind,
            text,
            priority: PRIORITY[kind],
            target,
          }),
        )
        .sort(byPriority)
        .slice(0, PER_BOOK),
    )
    .sort(byPriority);
}
