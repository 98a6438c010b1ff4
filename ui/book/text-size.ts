/** How long chapters are, told by the sizes of their files. */

import { chapterOfPath } from '../../common/chapters';
import type { TextEncoding } from '../../common/text';
import { readStored, writeStored } from '../state/storage';

const keyOf = (workspaceId: string) => `nimbra.book.narrow.${workspaceId}`;

/** Remembers that a book has chapters in another encoding than UTF-8. */
export function learnEncoding(workspaceId: string, path: string, encoding: TextEncoding | undefined): void {
  const isNarrow = encoding !== undefined && encoding !== 'utf-8' && Boolean(chapterOfPath(path));
  if (isNarrow && readStored(keyOf(workspaceId)) === null) writeStored(keyOf(workspaceId), '1');
}

/** A Chinese character takes three bytes in UTF-8, and two in the encodings of older programs. */
export const bytesOfCharacter = (workspaceId: string): number =>
  readStored(keyOf(workspaceId)) === null ? 3 : 2;
