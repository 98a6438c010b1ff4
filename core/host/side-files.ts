import { readdir, readFile, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  chapterPathIn,
  chapterSummaryPath,
  nameChapterIn,
  pad3,
  SIDE_FILES,
} from '../../common/chapter-review';
import { type ChapterCand, chapterOfPath, manuscriptOf, scanChapterCands } from '../../common/chapters';
import { messageOf } from '../../common/errors';
import { nameOf, parentOf, toNfc } from '../../common/paths';
import type { TreeNode } from '../../common/records/node';
import type { ChapterMoves } from '../../common/records/sync';
import { filesIn } from '../../common/tree';
import { makeFolders } from '../disk/atomic-write';
import { isMissing, isThere } from '../disk/presence';
import { decodeText, encodeText } from '../disk/text-file';
import { Turns } from '../disk/turns';
import type { LocalStore } from '../store/local-store';
import { type DiskPath, moveInFolder } from '../sync/local-ops';
import { dropNotedMove, inOrder, type Move, notedMoves } from '../sync/moves';
import { type ReviewDeps, replaceSideFile } from './chapter-review';
import type { HostedWorkspace } from './hosted-workspace';

/** The folders in which the application keeps files by a chapter's number. */
const SIDE_DIRS: readonly string[] = [...new Set(Object.values(SIDE_FILES).map(({ folder }) => folder))];
/** A phone looks for these under the number with which it began its job. */
const OF_PHONE = /^手机确认-/;

/** Where a chapter's side files lie: under its number, or aside in a folder of their own. */
type Place = number | string;

const startOf = (place: Place): string => (typeof place === 'number' ? `第${pad3(place)}章-` : `${place}/`);

/** While another chapter has the number, too. */
const waitingPlaceOf = (path: string): Place => `同号章节/${nameOf(path).replace(/\.\w+$/, '')}`;
const LEFT_BEHIND = '旧章资料';
/** Of a chapter that had none of its own. */
const NONE: Place = '';
/** So many chapters after the last one may be planned already. */
const PLANNED = 30;

interface Shift {
  readonly from: Place;
  readonly to: Place;
  /** Null: it is not written yet, or has gone. */
  readonly chapter: ChapterCand | null;
}

type Chapters = readonly ChapterCand[];

/** Finds the other chapters with the number of one, in its own folder or in an earlier volume. */
function rivalsIn(chapters: Chapters): (own: ChapterCand) => Chapters {
  const numbers = new Map<number, ChapterCand[]>();
  for (const cand of chapters) {
    const namesakes = numbers.get(cand.ch);
    if (namesakes) namesakes.push(cand);
    else numbers.set(cand.ch, [cand]);
  }
  return (own) => {
    const namesakes = numbers.get(own.ch)!;
    const isRival = (cand: ChapterCand, at: number) =>
      cand !== own && (cand.dir === own.dir || at < namesakes.indexOf(own));
    return namesakes.filter(isRival);
  };
}

/** The chapters whose side files wait until their number is free, by path. */
const WAITING = 'chapters-waiting:';

const turns = new Turns();

/**
 * Lets the files that the application keeps by a chapter's number follow the chapters that got another one, or whose
 * number is free now.
 */
export const followChapters = (deps: ReviewDeps, ws: HostedWorkspace): Promise<void> =>
  turns.take(ws.workspaceId, async () => {
    const { workspaceId } = ws;
    const { store } = deps;
    const begun = () => store.getSetting<readonly Step[]>(BEGUN + workspaceId, []);
    // What another program holds may be free by now; if not, it holds up nothing else.
    if (begun().length > 0) await carry(store, ws).catch(() => {});
    let moves: readonly Move[] | undefined;
    do {
      moves = notedMoves({ workspaceId, store })[0];
      const waiting = store.getSetting<readonly string[]>(WAITING + workspaceId, []);
      if (!moves && waiting.length === 0) return;
      const { shifts, stillWaiting } = await planShifts(deps, ws, moves ?? [], waiting);
      const steps = await stepsOf(ws.root, shifts);
      // Done once: under their new numbers they would seem to belong to others.
      store.together(() => {
        store.setSetting(BEGUN + workspaceId, [...begun(), ...steps]);
        if (moves) dropNotedMove({ workspaceId, store });
        store.setSetting(WAITING + workspaceId, stillWaiting);
        noteShifts(store, workspaceId, shifts, stillWaiting.length === 0);
      });
      if (shifts.length > 0) deps.onChaptersMoved?.();
      await carry(store, ws);
    } while (moves);
  });

const SHIFTED = 'chapter-moves';

function noteShifts(store: LocalStore, workspaceId: string, shifts: readonly Shift[], atRest: boolean): void {
  if (shifts.length === 0) return;
  const noted = store.getSetting<readonly ChapterMoves[]>(SHIFTED, []);
  const id = Math.max(Date.now(), (noted.at(-1)?.id ?? 0) + 1);
  // A window can't see which of these places are taken.
  const isLeft = (to: Place) => String(to).startsWith(LEFT_BEHIND);
  const places = shifts.map(({ from, to }) => [`${from}`, isLeft(to) ? `${to} ${id}` : `${to}`] as const);
  const paths = Object.fromEntries(
    shifts.flatMap(({ to, chapter }) => (to === chapter?.ch ? [[to, chapter.path]] : [])),
  );
  store.setSetting(SHIFTED, [...noted, { id, workspaceId, places, paths, atRest }]);
}

/** What the windows have not followed yet; they tell the last that they have. */
export function chapterMovesAfter(store: LocalStore, id: number): readonly ChapterMoves[] {
  const noted = store.getSetting<readonly ChapterMoves[]>(SHIFTED, []);
  const left = noted.filter((moves) => moves.id > id);
  if (left.length < noted.length) store.setSetting(SHIFTED, left);
  return left;
}

interface Renumbered {
  readonly before: Chapters;
  readonly now: Chapters;
  readonly formerPaths: ReadonlyMap<string, string>;
}

/** The manuscript as it was before these moves, and as it is now. */
async function readChapters(
  deps: ReviewDeps,
  { workspaceId }: HostedWorkspace,
  moves: readonly Move[],
): Promise<Renumbered> {
  const { tree, manuscriptDir } = await deps.manuscriptContext(workspaceId);
  const formerPaths = new Map(moves.map(({ from, to }) => [to, from]));
  const fileAt = (path: string): TreeNode => ({ id: '', type: 'file', path, name: nameOf(path) });
  // The catalogue may lag behind: it has a file that was changed as well, or took a deleted one's place, where it was.
  const left = new Set(moves.flatMap(({ from }) => (formerPaths.has(from) ? [] : from)));
  const listed = filesIn(tree).filter(({ path }) => !left.has(path));
  const known = new Set(listed.map(({ path }) => path));
  const files = [...listed, ...[...formerPaths.keys()].filter((path) => !known.has(path)).map(fileAt)];
  const formerFiles = files.map((file) => {
    const path = formerPaths.get(file.path);
    return path === undefined ? file : { ...file, path, name: nameOf(path) };
  });
  const chaptersIn = (nodes: readonly TreeNode[]) =>
    manuscriptOf(scanChapterCands(nodes), manuscriptDir).chapters;
  return { before: chaptersIn(formerFiles), now: chaptersIn(files), formerPaths };
}

interface Plan {
  readonly shifts: readonly Shift[];
  readonly stillWaiting: readonly string[];
}

async function planShifts(
  deps: ReviewDeps,
  ws: HostedWorkspace,
  moves: readonly Move[],
  waiting: readonly string[],
): Promise<Plan> {
  const changesPlace = ({ from, to }: Move) =>
    chapterOfPath(from) !== chapterOfPath(to) || parentOf(from) !== parentOf(to) || waiting.includes(from);
  if (moves.length > 0 && !moves.some(changesPlace)) return { shifts: [], stillWaiting: waiting };
  const { before, now, formerPaths } = await readChapters(deps, ws, moves);
  const [rivalsBefore, rivalsNow] = [rivalsIn(before), rivalsIn(now)];
  const oldChapters = new Map(before.map((cand) => [cand.path, cand]));

  const hasOwnNumber = async (own: ChapterCand): Promise<boolean> => {
    const rivals = rivalsBefore(own).filter(({ path }) => !waiting.includes(path));
    if (rivals.length === 0) return true;
    const summary = await readFile(join(ws.root, chapterSummaryPath(own.ch)), 'utf8').catch(() => null);
    const settled = chapterPathIn(summary);
    if (settled === own.path) return true;
    return rivals.every(({ dir, path }) => dir === own.dir && path !== settled);
  };
  // The baseline has deleted files until the service has heard of it.
  const isAnyThere = async (cands: Chapters) =>
    (await Promise.all(cands.map(({ path }) => isThere(join(ws.root, path))))).includes(true);

  const shifts: (Shift & { readonly chapter: ChapterCand })[] = [];
  const stillWaiting: string[] = [];
  let [lastBefore, lastNow] = [0, 0];
  for (const chapter of now) {
    const path = formerPaths.get(chapter.path) ?? chapter.path;
    const old = oldChapters.get(path);
    // It was planned under its number, and comes from a folder for drafts or is new.
    if (!old) continue;
    lastBefore = Math.max(lastBefore, old.ch);
    lastNow = Math.max(lastNow, chapter.ch);
    const isWaiting = waiting.includes(path);
    if (!isWaiting && path === chapter.path) continue;
    const from = isWaiting ? waitingPlaceOf(path) : (await hasOwnNumber(old)) ? old.ch : NONE;
    const isFree = from === chapter.ch || !(await isAnyThere(rivalsNow(chapter)));
    if (!isFree && from === NONE) continue;
    const to = isFree ? chapter.ch : waitingPlaceOf(chapter.path);
    if (!isFree) stillWaiting.push(chapter.path);
    if (from !== to) shifts.push({ from, to, chapter });
  }
  const planned = Array.from({ length: lastNow === lastBefore ? 0 : PLANNED }, (_, index): Shift => {
    const after = index + 1;
    return { from: lastBefore + after, to: lastNow + after, chapter: null };
  });
  // None takes another one's place: what nobody claims there goes aside.
  const claimed = new Set([...planned, ...shifts].map(({ from }) => from));
  const leftBehind: Shift[] = [];
  for (const { to } of shifts) {
    if (!claimed.has(to)) leftBehind.push({ from: to, to: await freePlace(ws.root, to), chapter: null });
  }
  const carried = shifts.filter(({ from }) => from !== NONE);
  return { shifts: [...leftBehind, ...planned, ...carried], stillWaiting };
}

interface Step extends Move {
  /** What the file says it is about. */
  readonly chapter?: Pick<ChapterCand, 'ch' | 'path'>;
}

/** The side files of each chapter on their way, each to a place that is free by then. */
async function stepsOf(root: string, shifts: readonly Shift[]): Promise<readonly Step[]> {
  const sideFiles = await listSideFiles(root);
  // Only files of one kind take each other's places.
  const kinds = new Map<string, Move[]>();
  const chapters = new Map<string, ChapterCand>();
  for (const { from, to, chapter } of shifts) {
    for (const { dir, name } of await sideFiles(from)) {
      const move = { from: `${dir}/${startOf(from)}${name}`, to: `${dir}/${startOf(to)}${name}` };
      const kind = kinds.get(`${dir}/${name}`);
      if (kind) kind.push(move);
      else kinds.set(`${dir}/${name}`, [move]);
      if (chapter && to === chapter.ch) chapters.set(move.to, chapter);
    }
  }
  const between = (path: string) => path.replace(/(\.\w+)$/, '-换位$1');
  return [...kinds.values()]
    .flatMap((moves) => inOrder(moves, () => false, between))
    .map((step) => {
      const { ch, path } = chapters.get(step.to) ?? {};
      return ch && path ? { ...step, chapter: { ch, path } } : step;
    });
}

/** Steps that were begun: they outlive the application, and what another program holds. */
const BEGUN = 'side-file-moves:';

async function carry(store: LocalStore, ws: HostedWorkspace): Promise<void> {
  const key = BEGUN + ws.workspaceId;
  const stuck: Step[] = [];
  const blocked = new Set<string>();
  const reasons: string[] = [];
  for (const step of store.getSetting<readonly Step[]>(key, [])) {
    try {
      if (blocked.has(step.to)) throw new Error('原来的文件还没有移走');
      await moveSideFile(store, ws, step);
    } catch (error) {
      stuck.push(step);
      blocked.add(step.from);
      reasons.push(`${step.from}：${messageOf(error)}`);
    }
  }
  store.setSetting(key, stuck);
  if (stuck.length > 0) throw new Error(`章节改号后，这些资料还没有跟过去：${reasons.join('；')}`);
}

async function moveSideFile(store: LocalStore, ws: HostedWorkspace, { from, to, chapter }: Step) {
  const { workspaceId, root } = ws;
  const [source, goal] = [from, to].map((rel) => ({ rel, abs: join(root, rel) })) as [DiskPath, DiskPath];
  // It was done before the application ended.
  if (!(await isThere(source.abs)) || (await isThere(goal.abs))) return;
  const isRenamed = chapter !== undefined && (await nameChapter(root, source.abs, to, chapter));
  await makeFolders(dirname(goal.abs), root);
  await moveInFolder({ workspaceId, store }, source, goal);
  const at = { workspace_id: workspaceId, enqueued_at: Date.now() };
  store.enqueue({ ...at, op: 'move', path: from, new_path: to });
  if (isRenamed) store.enqueue({ ...at, op: 'upload', path: to });
  // Only an empty folder goes.
  if (!SIDE_DIRS.includes(parentOf(from))) await rmdir(dirname(source.abs)).catch(() => {});
}

/** Lets a side file say which chapter it is about now; answers whether that is another one. */
async function nameChapter(
  root: string,
  abs: string,
  name: string,
  { ch, path }: NonNullable<Step['chapter']>,
): Promise<boolean> {
  const bytes = await readFile(abs);
  const { text, encoding, hasBom } = decodeText(bytes);
  const renamed = nameChapterIn(name, text, ch, path);
  if (renamed === text) return false;
  await replaceSideFile(root, abs, bytes, encodeText(renamed, encoding, hasBom));
  return true;
}

/** Finds the side files of a place, without the beginnings of their names. */
async function listSideFiles(root: string) {
  const namesIn = async (dir: string) =>
    (await readdir(join(root, dir)).catch((error) => (isMissing(error) ? [] : Promise.reject(error)))).map(
      toNfc,
    );
  const numbered = new Map<string, { readonly dir: string; readonly name: string }[]>();
  for (const dir of SIDE_DIRS) {
    for (const file of await namesIn(dir)) {
      const [start, name = ''] = /^(第\d{3,}章-)(.+)$/.exec(file)?.slice(1) ?? [];
      if (start === undefined || OF_PHONE.test(name)) continue;
      numbered.set(start, [...(numbered.get(start) ?? []), { dir, name }]);
    }
  }
  return async (place: Place) => {
    if (typeof place === 'number') return numbered.get(startOf(place)) ?? [];
    const found = await Promise.all(
      SIDE_DIRS.map(async (dir) => (await namesIn(`${dir}/${place}`)).map((name) => ({ dir, name }))),
    );
    return found.flat();
  };
}

/** A folder for what lies at a place and belongs to no chapter any more. */
async function freePlace(root: string, place: Place): Promise<Place> {
  const name = `${LEFT_BEHIND}/${typeof place === 'number' ? `第${pad3(place)}章` : nameOf(place)}`;
  for (let count = 1; ; count++) {
    const free = count === 1 ? name : `${name}-${count}`;
    const taken = await Promise.all(SIDE_DIRS.map((dir) => isThere(join(root, dir, free))));
    if (!taken.includes(true)) return free;
  }
}
