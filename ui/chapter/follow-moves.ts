import type { ChapterMoves } from '../../common/records/sync';
import { chapterPlanKey } from '../book/scene-plan';
import { BACKGROUND, type Invoke } from '../state/request';
import { readStored, tellStored, writeStored } from '../state/storage';
import { followInHooks, noteForHooks } from './follow-hooks';
import { type ChapterField, chapterFieldKey } from './stage-inputs';

const LAST_FOLLOWED = 'nimbra.chapterMoves';

/** What an assistant still works on comes under the number that it was told. */
const FIELDS: readonly ChapterField[] = [
  'title',
  'intent',
  'must',
  'mustNot',
  'excluded',
  'pendingAssistantDraft',
  'phoneExcluded',
  'phoneIntent',
];

const keysOf = (workspaceId: string, place: string): string[] => [
  chapterPlanKey(workspaceId, place),
  ...FIELDS.map((field) => chapterFieldKey(workspaceId, place, field)),
];

function follow({ workspaceId, places }: ChapterMoves): void {
  const moved = places.flatMap(([from, to]) => {
    const goals = keysOf(workspaceId, to);
    return keysOf(workspaceId, from).flatMap((key, index) => {
      const text = readStored(key);
      return text === null ? [] : [{ key, goal: goals[index]!, text }];
    });
  });
  // They take each other's places.
  for (const { key } of moved) writeStored(key, null);
  for (const { key, goal, text } of moved) writeStored(readStored(goal) === null ? goal : key, text);
  for (const key of new Set(moved.flatMap(({ key, goal }) => [key, goal]))) tellStored(key);
}

/** Lets what the windows keep by a chapter's number follow the chapters that got another one, each time once. */
export async function followChapterMoves(invoke: Invoke): Promise<void> {
  const last = () => Number(readStored(LAST_FOLLOWED));
  const moves = await invoke('sync:chapter-moves', { after: last() }, BACKGROUND).catch(() => []);
  for (const each of moves) {
    if (each.id <= last()) continue;
    follow(each);
    noteForHooks(each);
    writeStored(LAST_FOLLOWED, String(each.id));
  }
  await followInHooks(invoke);
}
