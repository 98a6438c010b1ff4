import { rmSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { codeOf } from '../../common/errors';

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
