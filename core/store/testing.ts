import { rmSync } from 'node:fs';
import { vi } from 'vitest';

/** Removes a closed store's folder: its last write in the background may still be making a file there. */
export const removeStore = (dir: string): Promise<void> =>
  vi.waitFor(() => rmSync(dir, { recursive: true, force: true }));
