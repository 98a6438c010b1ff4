import type { Annotation } from '../../common/records/annotation';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { wantLine } from './wanted-line';

/** Opens the file that an annotation is about, at its line; one without a file leads to the page given. */
export async function openAnnotation(
  { workspaceId, fileId, startLine }: Pick<Annotation, 'workspaceId' | 'fileId' | 'startLine'>,
  otherwise: string,
): Promise<void> {
  const { currentWorkspaceId, openWorkspace, openFile, setRoute, handleError } = useApp.getState();
  if (workspaceId && workspaceId !== currentWorkspaceId) openWorkspace(workspaceId);
  if (!fileId) {
    setRoute(otherwise);
    return;
  }
  try {
    const node = await invoke('node:get', { id: fileId });
    if (startLine) wantLine(node, startLine);
    await openFile(node);
  } catch (error) {
    handleError(error);
  }
}
