import { join, sep } from 'node:path';
import { CodedError, messageOf } from '../../common/errors';
import { isInsideFolder, isNimbraTempName } from '../../common/paths';
import { extOfPath } from '../../common/text';
import { realPath } from '../disk/real-path';
import { type DiskEntry, DiskReader } from './disk-reader';
import type { ExcludeMatcher } from './exclude';
import { pacer } from './pace';

export interface ScanEntry {
  /** Relative to the root, "/" between segments, as the disk spells it. */
  readonly relPath: string;
  /** Bytes; 0 for a folder. */
  readonly size: number;
  /** Whole milliseconds. */
  readonly mtimeMs: number;
  /** Null for a folder, for a walk without digests, and for a file that another program keeps to itself. */
  readonly sha256: string | null;
  /** Lower-case; empty for a folder. */
  readonly ext: string;
  readonly isDir: boolean;
}

export interface WalkOptions {
  readonly exclude: ExcludeMatcher;
  /** The digest that is already known for a file of this size and time; a walk without it leaves digests out. */
  readonly knownDigest?: (relPath: string, size: number, mtimeMs: number) => string | null;
}

export interface FolderScan {
  readonly entries: readonly ScanEntry[];
  /** What was there but could not be looked into: nothing is known of it, nor of what lies below it. */
  readonly unread: readonly string[];
  /** Temporary files of writes that a power cut has ended, by their absolute paths. */
  readonly leftovers: readonly string[];
}

/** A younger temporary file may be in use at this moment. */
const LEFTOVER_AGE_MS = 3_600_000;

/** Everything in the folder that the exclude rules leave, depth first in name order, each folder before its contents. */
export async function walkFolder(root: string, options: WalkOptions): Promise<FolderScan> {
  const { exclude, knownDigest } = options;
  const reader = new DiskReader();
  const entries: ScanEntry[] = [];
  const unread: string[] = [];
  const leftovers: string[] = [];
  const oldest = Date.now() - LEFTOVER_AGE_MS;
  const pace = pacer();
  const realRoot = await realPath(root).catch(() => root);

  async function list(dir: string, relDir: string): Promise<readonly DiskEntry[]> {
    try {
      const listing = await reader.ask('list', dir);
      for (const name of listing.unreadable) unread.push(relDir === '' ? name : `${relDir}/${name}`);
      return listing.entries;
    } catch (error) {
      if (relDir === '') throw new CodedError('IO_ERROR', `文件夹无法读取：${root}（${messageOf(error)}）`);
      unread.push(relDir);
      return [];
    }
  }

  /** `trail` holds the real folders that the way here led through, to notice a link back to one of them. */
  async function walk(dir: string, relDir: string, trail: readonly string[]): Promise<void> {
    const found = await list(dir, relDir);
    const kept: (DiskEntry & { relPath: string; sha256: string | null })[] = [];
    for (const entry of found) {
      await pace();
      const { name, isDir, size, mtimeMs, realPath } = entry;
      const relPath = relDir === '' ? name : `${relDir}/${name}`;
      if (isNimbraTempName(name)) {
        if (!isDir && name.startsWith('.') && mtimeMs < oldest) leftovers.push(join(dir, name));
        continue;
      }
      // Nobody could open what a link outside the folder leads to.
      if (realPath !== undefined && !isInsideFolder(realRoot, realPath, sep)) continue;
      if (exclude.isExcluded(relPath, isDir)) continue;
      const sha256 = isDir ? null : (knownDigest?.(relPath, size, mtimeMs) ?? null);
      kept.push({ ...entry, relPath, sha256 });
    }
    const unknown = kept.filter((entry) => knownDigest && !entry.isDir && !entry.sha256);
    if (unknown.length > 0) {
      const digests = await reader.ask(
        'hash',
        unknown.map((entry) => join(dir, entry.name)),
      );
      unknown.forEach((entry, at) => {
        entry.sha256 = digests[at]!;
      });
    }

    for (const { name, relPath, size, mtimeMs, sha256, isDir, realPath } of kept) {
      const ext = isDir ? '' : extOfPath(name);
      entries.push({ relPath, size, mtimeMs, sha256, ext, isDir });
      await pace();
      if (!isDir) continue;
      if (realPath === undefined) {
        const real = join(trail.at(-1)!, name);
        await walk(join(dir, name), relPath, [...trail.slice(0, -1), real]);
      } else if (!trail.some((passed) => isInsideFolder(realPath, passed, sep))) {
        await walk(join(dir, name), relPath, [...trail, realPath]);
      }
    }
  }

  try {
    await walk(root, '', [realRoot]);
    return { entries, unread, leftovers };
  } finally {
    await reader.close();
  }
}
