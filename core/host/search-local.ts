import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isNimbraTempName, toNfc } from '../../common/paths';
import { extOfPath, isTextExt, linesOf } from '../../common/text';
import { decodeText } from '../disk/text-file';

const FILE_MAX = 2_097_152;
const HIT_CHARS = 300;

export interface SearchHit {
  readonly path: string;
  /** From 1. */
  readonly line: number;
  readonly text: string;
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
      else if (stats.isFile() && stats.size <= FILE_MAX && isTextExt(extOfPath(name))) {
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
      if (!line.toLowerCase().includes(needle)) continue;
      const shown = line.length > HIT_CHARS ? `${line.slice(0, HIT_CHARS)}…` : line;
      if (hits.push({ path, line: at + 1, text: shown }) >= max) return;
    }
  }

  if (needle && max > 0) await searchFolder(root, '');
  return hits;
}
