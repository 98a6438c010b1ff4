/** What the settle page knows of its book and of the chapter that is settled. */

import type { ChapterCand } from '../../common/chapters';
import type { HookDto } from '../../common/records/hooks';
import type { PlanWaitRecord } from '../book/result-wait';
import { type ChapterPlan, emptyChapterPlan } from '../book/scene-plan';
import type { AppState } from '../state/app-store';
import type { Invoke } from '../state/request';
import type { Ask } from '../widgets/confirm';
import type { SettleReview } from './settle-review';
import { type SettleSources, settleBody } from './settle-sources';

export type SettleStage = 'pick' | 'prompt' | 'paste' | 'review';

export const STAGES: readonly { readonly key: SettleStage; readonly label: string }[] = [
  { key: 'pick', label: '选章节' },
  { key: 'prompt', label: '生成提示词' },
  { key: 'paste', label: '粘贴结果' },
  { key: 'review', label: '确认应用' },
];

export type PickedChapter = Pick<ChapterCand, 'id' | 'path' | 'ch'>;

export interface SettleState
  extends Pick<SettleSources, 'canonBase' | 'canonEntries' | 'anchor' | 'growthLadder'> {
  readonly stage: SettleStage;
  /** A result is being applied. */
  readonly busy: boolean;
  readonly loading: boolean;
  readonly sourceError: string;
  /** Every chapter file of the book's folder. */
  readonly allCands: readonly ChapterCand[];
  /** The manuscript's own, and its folder. */
  readonly chapters: readonly ChapterCand[];
  readonly chapterDir: string;
  readonly settled: ReadonlySet<number>;
  /** Lists the files outside the manuscript folder too. */
  readonly showAll: boolean;
  readonly hooks: readonly HookDto[];
  readonly picked: PickedChapter | null;
  readonly reading: boolean;
  /** The chapter as it was when it was picked. */
  readonly fullBody: string;
  readonly plan: ChapterPlan;
  readonly prompt: string;
  /** The paste box. */
  readonly rawJson: string;
  /** The result in the box, as its file held it; null for the author's own text. */
  readonly pending: string | null;
  readonly parseErr: string;
  readonly wait: PlanWaitRecord | null;
  readonly review: SettleReview | null;
  /** Stays as the author left it from one result to the next. */
  readonly saveSummary: boolean;
}

export const blankPick = {
  picked: null,
  reading: false,
  fullBody: '',
  prompt: '',
  rawJson: '',
  pending: null,
  parseErr: '',
  review: null,
  wait: null,
  anchor: null,
  growthLadder: null,
} as const;

export const initialSettle = (): SettleState => ({
  ...blankPick,
  stage: 'pick',
  busy: false,
  loading: true,
  sourceError: '',
  saveSummary: true,
  allCands: [],
  chapters: [],
  chapterDir: '',
  settled: new Set(),
  showAll: false,
  hooks: [],
  canonBase: null,
  canonEntries: [],
  plan: emptyChapterPlan(),
});

/** The chapters to choose from. */
export const shownChapters = ({
  allCands,
  chapters,
  showAll,
}: Pick<SettleState, 'allCands' | 'chapters' | 'showAll'>): readonly ChapterCand[] =>
  showAll ? allCands : chapters;

export const latestChapter = (chapters: readonly ChapterCand[]): number => chapters.at(-1)?.ch ?? 0;

export const bodyOf = ({ fullBody }: Pick<SettleState, 'fullBody'>) => settleBody(fullBody);

export interface SettleDeps {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly app: () => Pick<AppState, 'workspaces' | 'showToast' | 'handleError' | 'handToAgentWindow'>;
  readonly ask: Ask;
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  readonly now: () => number;
}
