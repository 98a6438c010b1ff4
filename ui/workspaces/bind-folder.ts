import { useApp } from '../state/app-store';
import { invoke } from '../state/request';

/** Lets the user choose a folder of this computer; null when they chose none. */
export async function pickFolder(): Promise<string | null> {
  const { canceled, path } = await invoke('binding:pick-folder');
  return canceled ? null : path || null;
}

/** Binds a folder to a space, which makes this computer its host. */
export async function bindFolder(
  workspaceId: string,
  localPath: string,
): Promise<{ readonly files: number; readonly path: string }> {
  const scan = await invoke('binding:prescan', { workspaceId, localPath });
  await invoke('binding:create', { workspaceId, localPath: scan.localPath });
  await useApp.getState().refreshWorkspaces();
  return { files: scan.files, path: scan.localPath };
}
