import { realpath } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { CodedError, messageOf } from '../../common/errors';
import { isInsideFolder } from '../../common/paths';
import { extOfPath } from '../../common/text';
import { type DiskEntry, type DiskListing, DiskReader } from './disk-reader';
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
  /** Whoever concludes from an absent file that it is gone must have seen every folder. */
  readonly complete?: boolean;
}

/** Everything in the folder that the exclude rules leave, depth first in name order, each folder before its contents. */
export async function walkFolder(root: string, options: WalkOptions): Promise<ScanEntry[]> {
  const { exclude, knownDigest, complete = false } = options;
  const reader = new DiskReader();
  const entries: ScanEntry[] = [];
  const pace = pacer();

  async function list(dir: string, relDir: string): Promise<DiskListing> {
    try {
      const listing = await reader.ask('list', dir);
      if (complete && listing.unreadable) throw new Error(listing.unreadable);
      return listing;
    } catch (error) {
      if (!complete && relDir !== '') return { entries: [], unreadable: null };
      throw new CodedError('IO_ERROR', `文件夹无法读取：${relDir || root}（${messageOf(error)}）`);
    }
  }

  /** `trail` holds the real folders that the way here led through, to notice a link back to one of them. */
  async function walk(dir: string, relDir: string, trail: readonly string[]): Promise<void> {
    const { entries: found } = await list(dir, relDir);
    const kept: (DiskEntry & { relPath: string; sha256: string | null })[] = [];
    for (const entry of found) {
      await pace();
      const { name, isDir, size, mtimeMs } = entry;
      const relPath = relDir === '' ? name : `${relDir}/${name}`;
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
    await walk(root, '', [await realpath(root).catch(() => root)]);
    return entries;
  } finally {
    await reader.close();
  }
}
