import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isNimbraTempName, toNfc } from '../../common/paths';
import { extOfPath, isTextExt, linesOf } from '../../common/text';
import { decodeText, EDITOR_MAX_BYTES } from '../disk/text-file';

const HIT_CHARS = 300;
const CHARS_BEFORE = 40;

export interface SearchHit {
  readonly path: string;
  /** From 1. */
  readonly line: number;
  readonly text: string;
}

/** A paragraph is one line: what is shown of it begins shortly before the word. */
function excerpt(line: string, found: number): string {
  const from = Math.max(0, found - CHARS_BEFORE);
  const shown = line.slice(from, from + HIT_CHARS);
  return `${from > 0 ? '…' : ''}${shown}${from + HIT_CHARS < line.length ? '…' : ''}`;
}

/** The lines of the folder's text files that hold a text, in any letter case and in the order of names. */
export async function searchLocal(
  root: string,
  query: string,
  max: number,
  isExcluded: (rel: string, isDir: boolean) => boolean,
): Promise<SearchHit[]> {
  const needle = query.trim().toLowerCase();
  const hits: SearchHit[] = [];

  async function searchFolder(dir: string, relDir: string): Promise<void> {
    const names = await readdir(dir).catch((): string[] => []);
    for (const name of names.sort()) {
      if (hits.length >= max) return;
      if (isNimbraTempName(name)) continue;
      const abs = join(dir, name);
      const rel = relDir + toNfc(name);
      const stats = await lstat(abs).catch(() => null);
      if (!stats || isExcluded(rel, stats.isDirectory())) continue;
      if (stats.isDirectory()) await searchFolder(abs, `${rel}/`);
      else if (stats.isFile() && stats.size <= EDITOR_MAX_BYTES && isTextExt(extOfPath(name))) {
        await searchFile(abs, rel);
      }
    }
  }

  async function searchFile(abs: string, path: string): Promise<void> {
    const text = await readFile(abs)
      .then((bytes) => decodeText(bytes).text)
      .catch(() => '');
    if (!text.toLowerCase().includes(needle)) return;
    for (const [at, line] of linesOf(text).entries()) {
      const found = line.toLowerCase().indexOf(needle);
      if (found < 0) continue;
      if (hits.push({ path, line: at + 1, text: excerpt(line, found) }) >= max) return;
    }
  }

  if (needle && max > 0) await searchFolder(root, '');
  return hits;
}
