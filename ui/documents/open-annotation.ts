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
  if (startLine) wantLine(fileId, startLine);
  try {
    await openFile(await invoke('node:get', { id: fileId }));
  } catch (error) {
    handleError(error);
  }
}
