import { isInsideFolder } from '../../common/paths';
import type { FolderPrescan, WorkspaceListItem } from '../../common/records/workspace';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';

/** Lets the user choose a folder of this computer; null when they chose none. */
export async function pickFolder(): Promise<string | null> {
  const { canceled, path } = await invoke('binding:pick-folder');
  return canceled ? null : path || null;
}

/** The space whose folder is this one, lies in it or holds it: what is written in one shows in the other. */
export function spaceAt(
  folder: string,
  workspaces: readonly WorkspaceListItem[],
): WorkspaceListItem | undefined {
  const separator = folder.includes('\\') ? '\\' : '/';
  return workspaces.find(
    ({ localPath }) =>
      localPath &&
      (isInsideFolder(localPath, folder, separator) || isInsideFolder(folder, localPath, separator)),
  );
}

/** Added to the number of files that were found. */
export const skippedNote = (skipped: readonly unknown[]): string =>
  skipped.length > 0 ? `，${skipped.length} 项因排除规则或文件名冲突不显示` : '';

/** Binds a folder to a space, which makes this computer its host. */
export async function bindFolder(
  workspaceId: string,
  localPath: string,
): Promise<Pick<FolderPrescan, 'files' | 'skipped'> & { readonly path: string }> {
  const scan = await invoke('binding:prescan', { workspaceId, localPath });
  await invoke('binding:create', { workspaceId, localPath: scan.localPath });
  await useApp.getState().refreshWorkspaces();
  return { files: scan.files, skipped: scan.skipped, path: scan.localPath };
}
