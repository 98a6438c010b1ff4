import { cp, mkdir, rename, rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { shell } from 'electron';
import { codeOf } from '../../common/errors';

/**
 * Sticks, network drives and many second disks have no trash, and it can be switched off. Nothing of a book is deleted
 * for good then either: it moves to a folder of ours, which is returned.
 */
export async function moveToTrash(abs: string, ownFolder: string): Promise<string | null> {
  try {
    await shell.trashItem(abs);
    return null;
  } catch (error) {
    console.warn('[main] 系统回收站不可用：', error);
  }
  await mkdir(ownFolder, { recursive: true });
  const extension = extname(abs);
  const target = join(ownFolder, `${basename(abs, extension)} ${Date.now()}${extension}`);
  try {
    await rename(abs, target);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error;
    await cp(abs, target, { recursive: true, preserveTimestamps: true });
    await rm(abs, { recursive: true });
  }
  return ownFolder;
}
