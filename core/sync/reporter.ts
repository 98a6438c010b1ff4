import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '../../common/errors';
import type { IndexItem, IndexResult, RelocateRequest, RelocationResult } from '../../common/records/sync';
import { countLines, extOfPath, isTextExt, linesOf } from '../../common/text';
import { isThere } from '../disk/presence';
import { decodeText } from '../disk/text-file';
import type { ApiClient } from '../net/api-client';
import { ApiError } from '../net/api-session';
import type { LocalStore } from '../store/local-store';
import { sha256File } from './disk-reader';
import { relocate } from './reanchor';

/** Items of one report call. */
const BATCH = 200;
/** Larger texts are reported by size and digest alone. */
const DESCRIBE_TEXT_MAX = 8 * 1024 * 1024;

/** The service's side of the catalogue. */
export type CatalogueApi = Pick<ApiClient, 'reportIndex' | 'reportRelocations'>;

type UpsertItem = Extract<IndexItem, { op: 'upsert' }>;
type FileItem = Extract<UpsertItem, { type: 'file' }>;

export interface DescribedEntry {
  readonly item: UpsertItem;
  /** What the baseline keeps; a mixed file counts as "lf". */
  readonly lineEnding: 'lf' | 'crlf';
}

export interface UpsertResult {
  readonly nodeId: string | null;
  readonly revisionId: string | null;
  readonly revNo: number | null;
  readonly changed: boolean;
  /** Empty for a folder. */
  readonly sha256: string;
  readonly size: number;
  readonly lineCount: number | null;
}

/**
 * Writes the service's catalogue of one hosted workspace and keeps the local baseline equal to what the service
 * accepted. Only metadata leaves this computer.
 */
export class IndexReporter {
  constructor(
    private readonly api: CatalogueApi,
    private readonly store: LocalStore,
    private readonly workspaceId: string,
    private readonly root: string,
    private readonly epoch: () => number,
    private readonly onRelocated?: (count: number) => void,
  ) {}

  abs(path: string): string {
    return join(this.root, ...path.split('/'));
  }

  async describe(path: string): Promise<DescribedEntry> {
    const file = this.abs(path);
    const stats = await stat(file);
    if (stats.isDirectory()) return { item: { op: 'upsert', path, type: 'dir' }, lineEnding: 'lf' };
    const rawSha256 = await sha256File(file);
    const text =
      isTextExt(extOfPath(path)) && stats.size <= DESCRIBE_TEXT_MAX ? readable(await readFile(file)) : null;
    return {
      item: {
        op: 'upsert',
        path,
        type: 'file',
        size: stats.size,
        rawSha256,
        ...(text && { encoding: text.encoding, hasBom: text.hasBom, lineEnding: text.lineEnding }),
        lineCount: text && countLines(text.text),
        mtimeMs: Math.floor(stats.mtimeMs),
      },
      lineEnding: text?.lineEnding === 'crlf' ? 'crlf' : 'lf',
    };
  }

  async send(items: readonly IndexItem[]): Promise<IndexResult[]> {
    const results: IndexResult[] = [];
    for (let from = 0; from < items.length; from += BATCH) {
      const slice = items.slice(from, from + BATCH);
      const answer = await this.api.reportIndex(this.workspaceId, this.epoch(), slice);
      results.push(...(answer?.items ?? []));
    }
    return results;
  }

  async upsert(path: string, extra: Partial<FileItem> = {}): Promise<UpsertResult> {
    const { item, lineEnding } = await this.describe(path);
    const merged = { ...item, ...extra } as UpsertItem;
    const [result] = await this.send([merged]);
    if (!result) throw new ApiError('INDEX_FAILED', `索引上报无返回：${path}`, 500);
    if (result.error) throw refusal(result, `索引上报失败：${path}（${result.error}）`);

    const accepted = {
      nodeId: result.nodeId ?? null,
      revisionId: result.revisionId ?? null,
      revNo: result.revNo ?? null,
      changed: result.changed ?? false,
    };
    if (merged.type === 'dir') {
      this.keepFolder(path, accepted.nodeId);
      return { ...accepted, sha256: '', size: 0, lineCount: null };
    }
    const inode = await stat(this.abs(path), { bigint: true }).then(
      (stats) => String(stats.ino),
      () => null,
    );
    this.store.upsertIndex({
      workspace_id: this.workspaceId,
      path,
      type: 'file',
      size: merged.size,
      mtime_ms: merged.mtimeMs,
      inode,
      sha256: merged.rawSha256,
      node_id: accepted.nodeId,
      revision_id: accepted.revisionId,
      rev_no: accepted.revNo,
      line_ending: lineEnding,
      line_count: merged.lineCount,
    });
    if (result.relocate?.length && accepted.nodeId && accepted.revisionId) {
      // The file is reported either way; the service asks again with the file's next report.
      await this.relocate(path, accepted.nodeId, accepted.revisionId, result.relocate).catch(() => {});
    }
    return { ...accepted, sha256: merged.rawSha256, size: merged.size, lineCount: merged.lineCount };
  }

  async mkdir(path: string): Promise<void> {
    const [result] = await this.send([{ op: 'upsert', path, type: 'dir' }]);
    if (result?.error) throw refusal(result, `建目录索引失败：${path}`);
    this.keepFolder(path, result?.nodeId ?? null);
  }

  /** The baseline has followed already, as the disk had: by now another file may stand at the old path. */
  async move(path: string, newPath: string): Promise<void> {
    const [result] = await this.send([{ op: 'move', path, newPath }]);
    if (result?.error === 'NOT_FOUND') {
      // What was moved may have moved on or gone since.
      if (await isThere(this.abs(newPath))) await this.upsert(newPath);
      return;
    }
    if (result?.error) throw refusal(result, `移动索引失败：${path}`);
  }

  async remove(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) return;
    await this.send(paths.map((path) => ({ op: 'delete', path })));
    for (const path of paths) this.store.deleteIndexPrefix(this.workspaceId, path);
  }

  /** Finds the lines of the file's annotations again; returns how many the service moved. */
  async relocate(
    path: string,
    nodeId: string,
    revisionId: string,
    annotations: readonly RelocateRequest[],
  ): Promise<number> {
    const text = readable(await readFile(this.abs(path)));
    if (!text) return 0;
    const lines = linesOf(text.text);
    const results: RelocationResult[] = [];
    for (const { annotationId, quote, ...anchor } of annotations) {
      const match = await relocate({ ...anchor, quote: quote ?? '' }, lines);
      results.push({
        annotationId,
        status: match?.anchorStatus ?? 'orphaned',
        startLine: match?.newStartLine ?? anchor.startLine,
        endLine: match?.newEndLine ?? anchor.endLine,
        newQuote: match?.updatedQuote ?? null,
      });
    }
    const report = { bindingEpoch: this.epoch(), nodeId, revisionId, results };
    const applied = (await this.api.reportRelocations(this.workspaceId, report))?.applied ?? 0;
    if (applied > 0) this.onRelocated?.(applied);
    return applied;
  }

  private keepFolder(path: string, nodeId: string | null): void {
    this.store.upsertIndex({
      workspace_id: this.workspaceId,
      path,
      type: 'dir',
      size: 0,
      mtime_ms: Date.now(),
      sha256: null,
      node_id: nodeId,
      revision_id: null,
      rev_no: null,
      line_ending: 'lf',
      line_count: null,
    });
  }
}

/** The decoded text, or null for bytes that are no text in any known encoding. */
function readable(bytes: Uint8Array) {
  try {
    return decodeText(bytes);
  } catch (error) {
    if (codeOf(error) === 'ENCODING_UNSUPPORTED') return null;
    throw error;
  }
}

const refusal = (result: IndexResult, fallback: string) =>
  new ApiError(result.error!, result.message || fallback, 422);
