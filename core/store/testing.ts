import { rmSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { codeOf } from '../../common/errors';
import type { LocalStore } from './local-store';
import type { LocalIndexRow } from './rows';

/** What the store has of a book's folder, in the order of the paths. */
export const indexRows = ({ db }: LocalStore, workspaceId: string): LocalIndexRow[] =>
  db.all('SELECT * FROM local_index WHERE workspace_id = ? ORDER BY path', [workspaceId]);

/** Removes a closed store's folder: its last write in the background may still be making a file there. */
export async function removeStore(dir: string): Promise<void> {
  for (let left = 20; ; left--) {
    try {
      return rmSync(dir, { recursive: true, force: true });
    } catch (error) {
      if (codeOf(error) !== 'ENOTEMPTY' || left === 0) throw error;
      await wait(50);
    }
  }
}
