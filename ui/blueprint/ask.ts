import { messageOf } from '../../common/errors';
import { roundPath } from '../book/layout';
import { setDamagedBlueprintAside } from './blueprint-file';
import { type Frame, framePrompt } from './frame';
import { failure, type RoundDeps, type RoundFailure, runRound, timeOf } from './round';
import { type BlueprintRound, useBlueprintRound } from './round-store';

interface Written<Value> {
  readonly ok: true;
  /** The assistant's file, and what it says. */
  readonly text: string;
  readonly value: Value;
}

/** The result cannot be used: the round remembers why, for its screen and for the next prompt. */
export function refuse(ws: string, message: string, raw: string): RoundFailure {
  useBlueprintRound.getState().patch(ws, { phase: 'failed', message, raw });
  return failure(message, raw);
}

/** Why the last result of the same task was refused. */
const refusalOf = (round: BlueprintRound | undefined, task: string): string | null =>
  round?.task === task && round.raw !== undefined ? round.message : null;

const refusalBlock = (refusal: string) =>
  `## 上一次的结果没有通过检查\n${refusal}\n这次写完后，先逐项核对字数和格式，再写回文件。`;

/** Has the assistant write one piece of a blueprint. A file that cannot be read stays, for its author to copy. */
export async function askFor<Value>(
  deps: RoundDeps,
  ws: string,
  frame: Frame,
  read: (text: string) => Value,
): Promise<Written<Value> | RoundFailure> {
  const { task, bookTitle } = frame;
  // A damaged file would refuse what the round brings, after it was paid for.
  await setDamagedBlueprintAside(deps.invoke, ws, timeOf(deps));
  const refusal = refusalOf(useBlueprintRound.getState().rounds[ws], task);
  const asked = refusal ? { ...frame, body: `${frame.body}\n\n${refusalBlock(refusal)}` } : frame;
  const framed = await framePrompt(deps.invoke, deps.loadProfile(ws), asked);
  const result = await runRound(deps, { ws, task, ...framed, chatTitle: `蓝图模式 ·《${bookTitle}》` });
  if (!result.ok) return result;
  try {
    return { ...result, value: read(result.text) };
  } catch (error) {
    return refuse(ws, messageOf(error), result.text);
  }
}

/** Removes a file whose content is used; one that cannot be removed does no harm. */
export async function removeFile({ invoke }: RoundDeps, workspaceId: string, path: string): Promise<void> {
  await invoke('node:delete', { workspaceId, path }).catch(() => undefined);
}

export const removeRoundFile = (deps: RoundDeps, workspaceId: string, task: string): Promise<void> =>
  removeFile(deps, workspaceId, roundPath(task));

interface Saving {
  readonly task: string;
  /** What the author reads meanwhile. */
  readonly message: string;
  save(): Promise<void>;
}

/** Saves what came of a round, as its last part. What the assistant wrote stays when that fails. */
export async function saveResult(
  deps: RoundDeps,
  ws: string,
  { task, message, save }: Saving,
): Promise<RoundFailure | null> {
  const { patch } = useBlueprintRound.getState();
  patch(ws, { phase: 'waiting', message });
  try {
    await save();
  } catch (error) {
    const failed = failure(messageOf(error));
    patch(ws, { phase: 'failed', message: failed.message });
    return failed;
  }
  await removeRoundFile(deps, ws, task);
  patch(ws, { phase: 'done', message: '' });
  return null;
}
