import { assistantDraftPath, EDIT_LOG_PATH } from '../book/layout';
import { readWritingFile } from '../book/writing-file';
import { replaceFile } from '../chapter/chapter-files';
import { appendEditLog, EDIT_MIN_CHANGE, editLogLine, editSignals } from '../chapter/edit-log';
import type { Invoke } from '../state/request';

/** Keeps a line on what the author changed of the assistant's draft; `text`: the whole chapter. */
export async function logEdits(
  invoke: Invoke,
  workspaceId: string,
  chapter: number,
  text: string,
): Promise<void> {
  const draft = await readWritingFile(invoke, workspaceId, assistantDraftPath(chapter));
  if (draft === null) return;
  const signals = editSignals(draft, text);
  if (signals.changeRatio < EDIT_MIN_CHANGE) return;
  const log = await readWritingFile(invoke, workspaceId, EDIT_LOG_PATH);
  const next = appendEditLog(log, editLogLine(chapter, signals));
  await replaceFile(invoke, workspaceId, EDIT_LOG_PATH, next);
}
