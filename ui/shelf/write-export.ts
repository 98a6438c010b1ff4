import { WHATEVER_IS_THERE } from '../../common/write-base';
import { isSameFile, keepCopy, readChapterFile } from '../chapter/chapter-files';
import { invoke as request } from '../state/request';

const previousOf = (path: string) => path.replace(/(\.\w+)$/, '-上一版$1');

/** Writes a manuscript in the place of an earlier one, which the author may have gone over: that one is kept beside it. */
export async function writeExport(
  workspaceId: string,
  path: string,
  text: string,
  invoke = request,
  at = new Date(),
): Promise<void> {
  const earlier = await readChapterFile(invoke, workspaceId, path);
  if (isSameFile(earlier, text)) return;
  if (earlier) await keepCopy(invoke, workspaceId, previousOf(path), earlier, at);
  await invoke('file:write', { workspaceId, path, text, ...WHATEVER_IS_THERE });
}
