import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { safeFolderName } from '../../common/book-files';
import { numbersAfter } from '../../common/chapter-moves';
import {
  chapterPathIn,
  chapterSummaryPath,
  LEFT_BEHIND,
  pad3,
  SIDE_FILES,
} from '../../common/chapter-review';
import { type ChapterCand, chapterOfPath, manuscriptOf, scanChapterCands } from '../../common/chapters';
import { nameOf, parentOf } from '../../common/paths';
import type { TreeNode } from '../../common/records/node';
import type { ChapterMoves } from '../../common/records/sync';
import { filesIn } from '../../common/tree';
import { isThere, requireRoot } from '../disk/presence';
import { Turns } from '../disk/turns';
import type { LocalStore } from '../store/local-store';
import { dropNotedMoves, joined, type Move, notedMoves } from '../sync/moves';
import type { ReviewDeps } from './chapter-review';
import type { HostedWorkspace } from './hosted-workspace';
import {
  between,
  deliver,
  freePlace,
  listSideFiles,
  type Parcel,
  type Place,
  parcelOf,
  sendOff,
  sentTo,
  sidePath,
  underWay,
} from './side-file-moves';

/** Of a chapter that had none of its own. */
const NONE: Place = '';
/** So many chapters after the last one may be planned already. */
const PLANNED = 30;
/** What only a chapter has that was written. */
const OF_WRITTEN: readonly string[] = [SIDE_FILES.summary, SIDE_FILES.audit].map(({ ending }) =>
  ending.slice(1),
);

interface Shift {
  readonly from: Place;
  readonly to: Place;
  /** Null: it is not written yet, or has gone. */
  readonly chapter: ChapterCand | null;
}

interface Namesake {
  readonly path: string;
  /** In the same folder. */
  readonly isBeside: boolean;
  /** In an earlier volume. */
  readonly isEarlier: boolean;
}

/** Finds the other chapters with the number of one. */
function namesakesIn(chapters: readonly ChapterCand[]): (own: ChapterCand) => Namesake[] {
  const numbers = new Map<number, ChapterCand[]>();
  for (const cand of chapters) {
    const same = numbers.get(cand.ch);
    if (same) same.push(cand);
    else numbers.set(cand.ch, [cand]);
  }
  return (own) => {
    const same = numbers.get(own.ch)!;
    const at = same.indexOf(own);
    return same.flatMap(({ path, dir }, index) =>
      index === at ? [] : { path, isBeside: dir === own.dir, isEarlier: index < at },
    );
  };
}

/** The chapters whose side files wait until their number is free, by path, and where these lie. */
type Waiting = readonly (readonly [path: string, place: string])[];
const WAITING = 'side-files-waiting:';

const turns = new Turns();

/**
 * Lets the files that the application keeps by a chapter's number follow the chapters that got another one, or whose
 * number is free now.
 */
export const followChapters = (deps: ReviewDeps, ws: HostedWorkspace): Promise<void> =>
  turns.take(ws.workspaceId, async () => {
    const { workspaceId } = ws;
    const { store } = deps;
    for (;;) {
      const noted = notedMoves({ workspaceId, store });
      const waiting = store.getSetting<Waiting>(WAITING + workspaceId, []);
      // What another program holds may be free by now; if not, it holds up nothing else.
      const delivery = deliver(store, ws);
      if (noted.length === 0 && waiting.length === 0) return delivery;
      await delivery.catch(() => {});
      const moves = joined(noted);
      const plan = await planShifts(deps, ws, moves, waiting);
      // What was moved meanwhile is part of what was seen.
      if (notedMoves({ workspaceId, store }).length > noted.length) continue;
      const { shifts, parcels, stillWaiting, atRest } = plan;
      const renamed = moves.flatMap(({ from, to }) =>
        from !== to && chapterOfPath(from) === chapterOfPath(to) ? [[from, to] as const] : [],
      );
      // Done once: under their new numbers they would seem to belong to others.
      store.together(() => {
        dropNotedMoves({ workspaceId, store }, noted.length);
        store.setSetting(WAITING + workspaceId, stillWaiting);
        sendOff(store, workspaceId, parcels);
        noteShifts(store, workspaceId, { shifts, parcels, atRest, renamed });
      });
      if (shifts.length + renamed.length > 0) deps.onChaptersMoved?.();
      await deliver(store, ws);
      if (noted.length === 0) return;
    }
  });

const SHIFTED = 'chapter-moves';

interface Shifted extends ChapterMoves {
  /** By a clock that nobody sets. */
  readonly at: number;
  readonly parcels: readonly Parcel[];
}

/** For assistants that were told the numbers from before; none of them outlives the application. */
const shifted = new Map<string, readonly Shifted[]>();
const SHIFTED_KEPT = 50;

function noteShifts(
  store: LocalStore,
  workspaceId: string,
  { shifts, parcels, atRest, renamed }: Omit<Plan, 'stillWaiting'> & Required<Pick<ChapterMoves, 'renamed'>>,
): void {
  if (shifts.length + renamed.length === 0) return;
  const noted = store.getSetting<readonly ChapterMoves[]>(SHIFTED, []);
  const id = Math.max(Date.now(), (noted.at(-1)?.id ?? 0) + 1);
  // A window can't see which of these places are taken.
  const isLeft = (to: Place) => String(to).startsWith(LEFT_BEHIND);
  const places = shifts.map(({ from, to }) => [`${from}`, isLeft(to) ? `${to} ${id}` : `${to}`] as const);
  const paths = Object.fromEntries(
    shifts.flatMap(({ to, chapter }) => (chapter ? [[to, chapter.path]] : [])),
  );
  const moves = { id, workspaceId, places, paths, atRest, renamed };
  store.setSetting(SHIFTED, [...noted, moves]);
  const earlier = shifted.get(workspaceId) ?? [];
  shifted.set(workspaceId, [...earlier, { ...moves, parcels, at: performance.now() }].slice(-SHIFTED_KEPT));
}

/**
 * Puts the side files that an assistant has written where they belong when chapters have got other numbers since it was
 * told them.
 */
export async function placeResults(
  { store }: Pick<ReviewDeps, 'store'>,
  ws: HostedWorkspace,
  written: readonly string[],
  toldAt: number,
): Promise<void> {
  const { workspaceId, root } = ws;
  const later = (shifted.get(workspaceId) ?? []).filter(({ at }) => at > toldAt);
  const numbers = numbersAfter(later.map(({ places }) => places));
  if (numbers.size === 0) return;
  await turns.take(workspaceId, async () => {
    const sideFiles = await listSideFiles(root);
    const parcels = [...underWay(store, workspaceId)];
    for (const [told, now] of numbers) {
      for (const file of await sideFiles(told)) {
        const from = sidePath(told, file);
        const to = sidePath(now, file);
        if (!written.includes(from)) continue;
        const path = later.findLast(({ paths }) => now in paths)?.paths[now];
        const result = await parcelOf(root, file, [told, now], path === undefined ? null : { ch: now, path });
        // It has followed its chapter already, and another one's lies there now.
        const isOther = later.some((moves) =>
          moves.parcels.some((parcel) => parcel.to === from && parcel.print === result?.print),
        );
        if (!result || isOther) continue;
        const aside = await freePlace(root, `${LEFT_BEHIND}/第${pad3(now)}章`);
        const earlier = written.includes(to) ? null : await parcelOf(root, file, [now, aside], null);
        parcels.push(...(earlier ? [earlier] : []), result);
      }
    }
    sendOff(store, workspaceId, parcels);
    await deliver(store, ws);
  });
}

/** What the windows have not followed yet; they tell the last that they have. */
export function chapterMovesAfter(store: LocalStore, id: number): readonly ChapterMoves[] {
  const noted = store.getSetting<readonly ChapterMoves[]>(SHIFTED, []);
  // The last one stays: after it, none may get a lower number, whatever the clock says.
  const left = noted.filter((moves, index) => moves.id > id || index === noted.length - 1);
  if (left.length < noted.length) store.setSetting(SHIFTED, left);
  return left.filter((moves) => moves.id > id);
}

interface Renumbered {
  readonly before: readonly ChapterCand[];
  readonly now: readonly ChapterCand[];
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
  readonly parcels: readonly Parcel[];
  readonly stillWaiting: Waiting;
  /** None of them is in the manuscript. */
  readonly atRest: boolean;
}

async function planShifts(
  deps: ReviewDeps,
  ws: HostedWorkspace,
  moves: readonly Move[],
  waiting: Waiting,
): Promise<Plan> {
  const { root, workspaceId } = ws;
  const { store } = deps;
  const places = new Map(waiting);
  const changesPlace = ({ from, to }: Move) =>
    chapterOfPath(from) !== chapterOfPath(to) || parentOf(from) !== parentOf(to) || places.has(from);
  if (moves.length > 0 && !moves.some(changesPlace)) {
    return { shifts: [], parcels: [], stillWaiting: waiting, atRest: waiting.length === 0 };
  }
  const { before, now, formerPaths } = await readChapters(deps, ws, moves);
  const [namesakesBefore, namesakesNow] = [namesakesIn(before), namesakesIn(now)];
  const oldChapters = new Map(before.map((cand) => [cand.path, cand]));
  const settledUnder = async (chapter: number) =>
    chapterPathIn(await readFile(join(root, chapterSummaryPath(chapter)), 'utf8').catch(() => null));

  // The baseline has deleted files until the service has heard of it. What is missing otherwise may only have moved.
  const isGone = async (path: string) => {
    if (await isThere(join(root, path))) return false;
    return !store.getIndex(workspaceId, path) || store.isDeleted(workspaceId, path);
  };
  const hasOwnNumber = async (own: ChapterCand): Promise<boolean> => {
    const namesakes = namesakesBefore(own).filter(({ path }) => !places.has(path));
    if (namesakes.length === 0) return true;
    const settled = await settledUnder(own.ch);
    if (settled === own.path) return true;
    return namesakes.every(({ path, isBeside, isEarlier }) => path !== settled && (isBeside || !isEarlier));
  };
  const isNumberFree = async (own: ChapterCand): Promise<boolean> => {
    const namesakes = namesakesNow(own);
    if (namesakes.length === 0) return true;
    const settled = await settledUnder(own.ch);
    const hasStayed = (path: string) => path === settled && !formerPaths.has(path);
    const owners = namesakes.filter(
      ({ path, isBeside, isEarlier }) => isBeside || isEarlier || hasStayed(path),
    );
    const gone = await Promise.all(owners.map(({ path }) => isGone(path)));
    return !gone.includes(false);
  };

  const shifts: (Shift & { readonly chapter: ChapterCand })[] = [];
  const stillWaiting = new Map<string, string>();
  let [lastBefore, lastNow] = [0, 0];
  for (const chapter of now) {
    const path = formerPaths.get(chapter.path) ?? chapter.path;
    const old = oldChapters.get(path);
    const place = places.get(path);
    // It was planned under its number, and comes from a folder for drafts or is new.
    if (!old && place === undefined) continue;
    lastBefore = Math.max(lastBefore, old?.ch ?? 0);
    lastNow = Math.max(lastNow, chapter.ch);
    if (place === undefined && path === chapter.path) continue;
    const from = place ?? ((await hasOwnNumber(old!)) ? old!.ch : NONE);
    const isFree = from === chapter.ch || (await isNumberFree(chapter));
    if (!isFree && from === NONE) continue;
    const aside = `同号章节/${safeFolderName(chapter.name.replace(/\.\w+$/, ''))}`;
    const taken = [...places.values(), ...stillWaiting.values()];
    const to = isFree ? chapter.ch : (place ?? (await freePlace(root, aside, taken)));
    if (typeof to === 'string') stillWaiting.set(chapter.path, to);
    if (from !== to) shifts.push({ from, to, chapter });
  }
  const atRest = stillWaiting.size === 0;
  // Some have left the manuscript, and may come back.
  const chapters = new Set(now.map(({ path }) => path));
  const laterPaths = new Map(moves.map(({ from, to }) => [from, to]));
  for (const [path, place] of waiting) {
    const at = laterPaths.get(path) ?? path;
    if (!chapters.has(at) && (await isThere(join(root, at)))) stillWaiting.set(at, place);
  }

  const pending = underWay(store, workspaceId);
  const pendingPaths = new Set(pending.flatMap(({ from }) => [from, between(from)]));
  const allSideFiles = await listSideFiles(root);
  /** Without those that somebody has put there together with the chapters, and those that are to leave. */
  const sideFiles = async (place: Place) =>
    (await allSideFiles(place)).filter((file) => {
      const path = sidePath(place, file);
      return !formerPaths.has(path) && !pendingPaths.has(path);
    });
  const planned: Shift[] = [];
  for (let after = 1; after <= PLANNED && lastNow !== lastBefore; after++) {
    const from = lastBefore + after;
    const isWritten = (await sideFiles(from)).some(({ name }) => OF_WRITTEN.includes(name));
    if (!isWritten) planned.push({ from, to: lastNow + after, chapter: null });
  }
  // None takes another one's place: what nobody claims there goes aside.
  const claimed = new Set([...planned, ...shifts].map(({ from }) => from));
  const leftBehind: Shift[] = [];
  for (const { to } of shifts) {
    if (typeof to === 'string' || claimed.has(to)) continue;
    const aside = await freePlace(root, `${LEFT_BEHIND}/第${pad3(to)}章`);
    leftBehind.push({ from: to, to: aside, chapter: null });
  }
  const all = [...leftBehind, ...planned, ...shifts.filter(({ from }) => from !== NONE)];
  const named = ({ to, chapter }: Shift) =>
    chapter && to === chapter.ch ? { ch: chapter.ch, path: chapter.path } : null;
  const parcels: (Parcel | null)[] = pending.map((parcel) => {
    const next = all.find(({ from }) => from === parcel.goal);
    return next ? sentTo(parcel, next.to, named(next)) : parcel;
  });
  for (const shift of all) {
    const { from, to } = shift;
    for (const file of await sideFiles(from)) {
      parcels.push(await parcelOf(root, file, [from, to], named(shift)));
    }
    // What has come there by itself still speaks of the old number.
    for (const file of named(shift) ? await allSideFiles(to) : []) {
      const hasCome = formerPaths.get(sidePath(to, file)) === sidePath(from, file);
      if (hasCome) parcels.push(await parcelOf(root, file, [to, to], named(shift)));
    }
  }
  // On a disk that is unplugged, no chapter seems to have any.
  await requireRoot(root);
  const there = parcels.filter((parcel) => parcel !== null);
  return { shifts: all, parcels: there, stillWaiting: [...stillWaiting], atRest };
}
