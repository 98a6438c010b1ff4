import { createHash } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '../../common/errors';
import { sha256Of } from './digest';
import { realPath } from './real-path';

/** The name under which a turn's undo keeps what it knows of a file; the guard makes the same. */
export const undoKeyOf = (realPath: string): string =>
  createHash('sha1').update(realPath).digest('hex').slice(0, 16);

/** Hash of what the turn itself last wrote to a file, null when it took the file away, undefined when it did neither. */
export async function ownWrite(dir: string, key: string): Promise<string | null | undefined> {
  try {
    return (await readFile(join(dir, 'w', key), 'utf8')) || null;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/**
 * Notes what a turn has made of a file. Once somebody else has written in between, the older note stays: it no longer fits
 * the file, so that the undo leaves the other's words alone.
 */
export async function noteWrite(
  dir: string,
  realPath: string,
  before: string | null,
  after: string | null,
): Promise<void> {
  const key = undoKeyOf(realPath);
  const own = await ownWrite(dir, key);
  if (own !== undefined && own !== before) return;
  await mkdir(join(dir, 'w'), { recursive: true });
  await writeFile(join(dir, 'w', key), after ?? '');
}

/** Changes a file for a turn that can be undone; `after` is what it then holds, null when it is gone. */
export async function changeNoted(
  dir: string | undefined,
  path: string,
  after: Uint8Array | null,
  change: () => Promise<unknown>,
): Promise<void> {
  if (!dir) return void (await change());
  const real = await realPath(path).catch(() => null);
  const before = real && sha256Of(await readFile(real));
  await change();
  try {
    await noteWrite(dir, real ?? (await realPath(path)), before, after && sha256Of(after));
  } catch {
    // Without a note the undo leaves this file alone; the author's task goes on.
  }
}
