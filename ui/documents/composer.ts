import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { fileViewOf } from './full-text';
import { keepSeen } from './seen-lines';
import type { SeenLines } from './text-editor';

/** A file that has no lines to select is annotated as a whole. */
export const isWholeFile = (path: string): boolean => fileViewOf(path) !== 'text';

/** Opens the window in which an annotation of the open file is written. */
export function openComposerFor(lines: SeenLines | null, whole = false): void {
  const { openNodeId, openNodePath, currentWorkspaceId, editorDirty, showToast, handleError } =
    useApp.getState();
  // Lines are counted in the file: unsaved ones would shift the annotation to another place.
  if (editorDirty && !whole) {
    showToast('hint', '请先保存正文，再添加批注');
    return;
  }
  if (lines) keepSeen(openNodeId ?? '', lines);
  invoke('window:open-composer', {
    nodeId: openNodeId ?? '',
    workspaceId: currentWorkspaceId ?? '',
    path: openNodePath,
    start: lines ? Math.min(lines.start, lines.end) : 0,
    end: lines ? Math.max(lines.start, lines.end) : 0,
    whole,
  }).catch(handleError);
}

/** Annotates the selected lines, or the whole of a file without lines. */
export function openComposer(): void {
  const { openNodePath, selLines, showToast } = useApp.getState();
  const whole = isWholeFile(openNodePath);
  if (whole || selLines) openComposerFor(selLines, whole);
  else showToast('hint', '请先在左侧编辑器中用鼠标选中需要批注的代码或文本行');
}
