import { readdir, readFile, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { LEFT_BEHIND, nameChapterIn, pad3, SIDE_FOLDERS } from '../../common/chapter-review';
import type { ChapterCand } from '../../common/chapters';
import { messageOf } from '../../common/errors';
import { mapPool } from '../../common/map-pool';
import { parentOf, toNfc } from '../../common/paths';
import { makeFolders } from '../disk/atomic-write';
import { sha256Of } from '../disk/digest';
import { isMissing, isThere, requireRoot } from '../disk/presence';
import { decodeText, encodeText } from '../disk/text-file';
import type { LocalStore } from '../store/local-store';
import { type DiskPath, moveInFolder, renameToFree } from '../sync/local-ops';
import { inOrder, type Move } from '../sync/moves';
import { replaceSideFile } from './chapter-review';
import type { HostedWorkspace } from './hosted-workspace';

/** A phone looks for these under the number with which it began its job. */
const OF_PHONE = /^手机确认-/;

/** Where a chapter's side files lie: under its number, or aside in a folder of their own. */
export type Place = number | string;

interface SideFile {
  readonly dir: string;
  /** Without what its place says. */
  readonly name: string;
}

export const sidePath = (place: Place, { dir, name }: SideFile): string =>
  `${dir}/${typeof place === 'number' ? `第${pad3(place)}章-` : `${place}/`}${name}`;

/**
 * A side file on its way to another place. It is known by its text: what is under way outlives the application, whose end
 * leaves nobody who knows how far it came.
 */
export interface Parcel extends SideFile, Move {
  readonly goal: Place;
  readonly print: string;
  /** The chapter that it is to speak of. */
  readonly chapter: Pick<ChapterCand, 'ch' | 'path'> | null;
}

export const sentTo = (parcel: Parcel, goal: Place, chapter: Parcel['chapter']): Parcel => ({
  ...parcel,
  goal,
  to: sidePath(goal, parcel),
  chapter,
});

/** The same for a side file whatever chapter it names. */
async function printOf(root: string, path: string, name: string): Promise<string | null> {
  const bytes = await readFile(join(root, path)).catch((error) => {
    if (isMissing(error)) return null;
    throw error;
  });
  return bytes && sha256Of(nameChapterIn(`-${name}`, decodeText(bytes).text, 0, ''));
}

export async function parcelOf(
  root: string,
  file: SideFile,
  [from, goal]: readonly [Place, Place],
  chapter: Parcel['chapter'],
): Promise<Parcel | null> {
  const path = sidePath(from, file);
  const print = await printOf(root, path, file.name);
  return print === null ? null : { ...file, from: path, to: sidePath(goal, file), goal, print, chapter };
}

/** Finds the side files of a place. */
export async function listSideFiles(root: string): Promise<(place: Place) => Promise<readonly SideFile[]>> {
  const namesIn = async (dir: string) =>
    (await readdir(join(root, dir)).catch((error) => (isMissing(error) ? [] : Promise.reject(error)))).map(
      toNfc,
    );
  const numbered = new Map<number, SideFile[]>();
  for (const dir of SIDE_FOLDERS) {
    for (const file of await namesIn(dir)) {
      const [number, name = ''] = /^第(\d{3,})章-(.+)$/.exec(file)?.slice(1) ?? [];
      if (number === undefined || OF_PHONE.test(name)) continue;
      const known = numbered.get(Number(number));
      if (known) known.push({ dir, name });
      else numbered.set(Number(number), [{ dir, name }]);
    }
  }
  return async (place) => {
    if (typeof place === 'number') return numbered.get(place) ?? [];
    if (place === '') return [];
    const found = await Promise.all(
      SIDE_FOLDERS.map(async (dir) => (await namesIn(`${dir}/${place}`)).map((name) => ({ dir, name }))),
    );
    return found.flat();
  };
}

/** A folder of that name which no side files lie in. */
export async function freePlace(root: string, name: string, others: readonly Place[] = []): Promise<string> {
  for (let count = 1; ; count++) {
    const free = count === 1 ? name : `${name}-${count}`;
    const taken = await Promise.all(SIDE_FOLDERS.map((dir) => isThere(join(root, dir, free))));
    if (!others.includes(free) && !taken.includes(true)) return free;
  }
}

const UNDER_WAY = 'side-files-moving:';

export const underWay = (store: LocalStore, workspaceId: string): readonly Parcel[] =>
  store.getSetting(UNDER_WAY + workspaceId, []);

export const sendOff = (store: LocalStore, workspaceId: string, parcels: readonly Parcel[]): void =>
  store.setSetting(UNDER_WAY + workspaceId, parcels);

/** Moves the side files that are under way, and fails while some of them can't be moved. */
export async function deliver(store: LocalStore, ws: HostedWorkspace): Promise<void> {
  const parcels = underWay(store, ws.workspaceId);
  if (parcels.length === 0) return;
  await store.whenSaved(Date.now());
  // Only files of one kind take each other's places.
  const kinds = new Map<string, Parcel[]>();
  for (const parcel of parcels) {
    const kind = kinds.get(`${parcel.dir}/${parcel.name}`);
    if (kind) kind.push(parcel);
    else kinds.set(`${parcel.dir}/${parcel.name}`, [parcel]);
  }
  const left: Parcel[] = [];
  const failures: string[] = [];
  for (const kind of kinds.values()) {
    try {
      // A folder that takes no changes would have each kind of file wait for it.
      await deliverKind(store, ws, kind, failures.length === 0);
    } catch (error) {
      left.push(...kind);
      failures.push(`${kind[0]!.from}：${messageOf(error)}`);
    }
  }
  sendOff(store, ws.workspaceId, left);
  if (failures.length > 0) throw new Error(`章节改号后，这些资料还没有跟过去：${failures.join('；')}`);
}

/** Where a file lies while others take its place. */
export const between = (path: string): string => path.replace(/(\.\w+)?$/, '-换位$1');

async function deliverKind(
  store: LocalStore,
  ws: HostedWorkspace,
  parcels: readonly Parcel[],
  isPatient: boolean,
): Promise<void> {
  const { name } = parcels[0]!;
  const places = [...new Set(parcels.flatMap(({ from, to }) => [from, between(from), to]))];
  const prints = new Map(
    await mapPool(places, async (path) => [path, await printOf(ws.root, path, name)] as const),
  );
  // On a disk that is unplugged, everything seems to be gone.
  await requireRoot(ws.root);
  const moves = missingMoves(parcels, prints);
  const leaving = new Set(moves.map(({ from }) => from));
  const clear = await Promise.all(
    moves.map(async ({ from, to, dir, name, chapter }) => {
      // Somebody has written there since: both texts stay.
      const isTaken = prints.get(to) !== null && !leaving.has(to);
      const aside = () =>
        freePlace(ws.root, `${LEFT_BEHIND}/${chapter ? `第${pad3(chapter.ch)}章` : '规划'}`);
      return { from, to: isTaken ? sidePath(await aside(), { dir, name }) : to };
    }),
  );
  for (const step of inOrder(clear, () => false, between)) await moveSideFile(store, ws, step, isPatient);
  const arrived = new Set(clear.map(({ to }) => to));
  await mapPool(parcels, async ({ to, chapter, print }) => {
    if (chapter && (arrived.has(to) || prints.get(to) === print)) await nameChapter(store, ws, to, chapter);
  });
}

/** What is left to do. Files of the same text stand for each other; one whose text nobody has any more stays away. */
function missingMoves(parcels: readonly Parcel[], prints: ReadonlyMap<string, string | null>): Parcel[] {
  const groups = new Map<string, Parcel[]>();
  for (const parcel of parcels) {
    const group = groups.get(parcel.print);
    if (group) group.push(parcel);
    else groups.set(parcel.print, [parcel]);
  }
  return [...groups].flatMap(([print, group]) => {
    const holds = (path: string) => prints.get(path) === print;
    const goals = new Set(group.map(({ to }) => to));
    const places = new Set(group.flatMap(({ from }) => [from, between(from)]));
    const sources = [...places].filter((path) => holds(path) && !goals.has(path));
    return group
      .filter(({ to }) => !holds(to))
      .flatMap((parcel, index) => (sources[index] ? { ...parcel, from: sources[index] } : []));
  });
}

async function moveSideFile(
  store: LocalStore,
  { workspaceId, root }: HostedWorkspace,
  { from, to }: Move,
  isPatient: boolean,
): Promise<void> {
  const [source, goal] = [from, to].map((rel) => ({ rel, abs: join(root, rel) })) as [DiskPath, DiskPath];
  await makeFolders(dirname(goal.abs), root);
  const once = () => renameToFree(source, goal);
  await moveInFolder({ workspaceId, store }, source, goal, isPatient ? undefined : once);
  store.enqueue({ workspace_id: workspaceId, op: 'move', path: from, new_path: to, enqueued_at: Date.now() });
  // Only an empty folder goes.
  if (!SIDE_FOLDERS.includes(parentOf(from))) await rmdir(dirname(source.abs)).catch(() => {});
}

/** Lets a side file say which chapter it is about now. */
async function nameChapter(
  store: LocalStore,
  { workspaceId, root }: HostedWorkspace,
  path: string,
  { ch, path: of }: Pick<ChapterCand, 'ch' | 'path'>,
): Promise<void> {
  const abs = join(root, path);
  const bytes = await readFile(abs);
  const { text, encoding, hasBom } = decodeText(bytes);
  const renamed = nameChapterIn(path, text, ch, of);
  if (renamed === text) return;
  await replaceSideFile(root, abs, bytes, encodeText(renamed, encoding, hasBom));
  store.enqueue({ workspace_id: workspaceId, op: 'upload', path, enqueued_at: Date.now() });
}
