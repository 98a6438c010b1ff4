import type { Annotation } from '../../common/records/annotation';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';

/** Opens the file that an annotation is about; one without a file leads to the page given. */
export async function openAnnotation(
  { workspaceId, fileId }: Pick<Annotation, 'workspaceId' | 'fileId'>,
  otherwise: string,
): Promise<void> {
  const { currentWorkspaceId, openWorkspace, openFile, setRoute, handleError } = useApp.getState();
  if (workspaceId && workspaceId !== currentWorkspaceId) openWorkspace(workspaceId);
  if (!fileId) {
    setRoute(otherwise);
    return;
  }
  try {
    await openFile(await invoke('node:get', { id: fileId }));
  } catch (error) {
    handleError(error);
  }
}
