import { invoke } from '../state/request';

/** Shows a book's folder in the system's file manager. */
export const revealBookFolder = (workspaceId: string): Promise<unknown> =>
  invoke('file:reveal', { workspaceId, path: '' });
