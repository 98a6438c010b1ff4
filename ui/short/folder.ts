/** Where the files of a short story lie in its workspace. */

import { safeFolderName } from '../../common/book-files';
import { pad2 } from '../../common/text';
import type { Invoke } from '../state/request';

const SHORT_ROOT = '短篇';
export const UNTITLED = '未命名短篇';

/** A title as it is stored: the marks around it are set where it is shown. */
export const bareTitle = (title: string): string => title.trim().replace(/^《([^《》]+)》$/, '$1');

export const shortFolder = (title: string): string => `${SHORT_ROOT}/${safeFolderName(title) || UNTITLED}`;

/**
 * The folder of a new story: another story of the same name, or one without any, keeps its own. It is made at once, for
 * the next story may be begun before this one has a file.
 */
export async function freeShortFolder(invoke: Invoke, workspaceId: string, title: string): Promise<string> {
  const wanted = shortFolder(title);
  for (let count = 1; ; count += 1) {
    const path = count === 1 ? wanted : `${wanted}-${count}`;
    const place = await invoke('file:abs-path', { workspaceId, path });
    if (place.bound && place.exists) continue;
    if (place.bound) await invoke('node:mkdir', { workspaceId, path });
    return path;
  }
}

export type ShortPaths = ReturnType<typeof shortPaths>;

export function shortPaths(folder: string) {
  const root = folder.replace(/\/+$/, '') || shortFolder('');
  return {
    root,
    seedJson: `${root}/选题.json`,
    seedMd: `${root}/选题.md`,
    cardJson: `${root}/创作卡.json`,
    cardMd: `${root}/创作卡.md`,
    section: (n: number) => `${root}/节/${pad2(n)}.md`,
    auditJson: `${root}/自检.json`,
    revisionJson: `${root}/修订.json`,
    /** The sections as the latest revision found them. */
    beforeRevision: `${root}/修订前.json`,
    manuscript: `${root}/成稿.md`,
    /** What the author had made of the manuscript before it was put together again. */
    previousManuscript: `${root}/成稿-上一版.md`,
    /** The plain text that the author exports. */
    exported: `${root}/成稿.txt`,
  };
}
