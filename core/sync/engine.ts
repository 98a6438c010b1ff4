import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { codeOf, messageOf } from '../../common/errors';
import { isNimbraTempName, nameOf, parentOf, toNfc } from '../../common/paths';
import {
  CHECK_FAILED,
  type ManifestItem,
  type ManifestResult,
  type SkippedEntry,
  type SyncPhase,
  type SyncStatusSnapshot,
} from '../../common/records/sync';
import type { PrescanResult } from '../../common/records/workspace';
import { holdsPath, isThere, missingRoot, requireRoot } from '../disk/presence';
import { Turns } from '../disk/turns';
import { ApiError } from '../net/api-client';
import type { LocalIndexRow, LocalStore, PendingOp, PendingOpKind, SkippedFile } from '../store/local-store';
import { sha256File } from './disk-reader';
import { detectCaseConflicts, ExcludeMatcher, evaluateGates, type GateResult, isHiddenBy } from './exclude';
import { compareManifest, type ManifestApi } from './manifest';
import { mustFollow } from './op-order';
import { pacer } from './pace';
import { type CatalogueApi, IndexReporter } from './reporter';
import { saveText, type WriteOptions } from './save-text';
import { type ScanEntry, walkFolder } from './walk';
import { WATCHER_ERROR, type WatchEvent, WorkspaceWatcher } from './watcher';

export interface EngineBinding {
  readonly workspaceId: string;
  readonly name: string;
  readonly localPath: string;
  readonly excludePatterns: readonly string[];
  /** Set by the owner before each start. */
  bindingEpoch: number;
  /** This epoch has not had its consistency check yet. */
  epochChanged: boolean;
}

export type EngineApi = CatalogueApi & ManifestApi;

export interface EngineHooks {
  readonly onStatus: (snapshot: SyncStatusSnapshot) => void;
  readonly onHostReplaced?: (workspaceId: string) => void;
  readonly onRelocated?: (workspaceId: string, count: number) => void;
}

const TICK_BATCH = 8;
const TICK_MS = 3000;
const MANIFEST_INTERVAL_MS = 21_600_000;
const DELETE_SAFETY_MIN = 50;
const DELETE_SAFETY_RATIO = 0.2;
const NO_DIFFERENCE: ManifestResult = { onlyLocal: 0, onlyServer: 0, diff: 0 };
const RETRY_CAP_MS = 60_000;
const STOP_WAIT_MS = 3000;
const PERMANENT_INDEX_ERRORS = ['INVALID_ARGUMENT', 'PATH_CONFLICT', 'PATH_CASE_CONFLICT', 'INVALID_OP'];

/** So many deletions at once are held until the user confirms them. */
export const deleteThreshold = (indexedFiles: number): number =>
  Math.max(DELETE_SAFETY_MIN, Math.floor(indexedFiles * DELETE_SAFETY_RATIO));

/** How long a failed operation waits, by the number of its failures before this one. */
export const retryDelay = (attempts: number): number => Math.min(RETRY_CAP_MS, 1000 * 2 ** attempts);

/**
 * Keeps the service's catalogue of one workspace in step with the folder that this computer hosts for it. The disk is
 * the truth: the engine writes into the folder only when an editor saves.
 */
export class WorkspaceEngine {
  readonly indexer: IndexReporter;
  private exclude: ExcludeMatcher;
  private phase: SyncPhase = 'idle';
  private message = '';
  private watcher: WorkspaceWatcher | null = null;
  private tickTimer: NodeJS.Timeout | null = null;
  private manifestTimer: NodeJS.Timeout | null = null;

  private busy = false;
  private pass: Promise<void> = Promise.resolve();
  /** Paused or stopped. */
  private paused = false;
  private reconciling: Promise<number> | null = null;
  /** Counts starts, pauses and stops. */
  private turn = 0;

  private currentFile: string | null = null;
  private pendingDeletes: readonly string[] = [];
  private session = { active: false, done: 0, total: 0 };
  /**
   * A move or a deletion could not be reported in time, and its place may have been used again since: the catalogue is
   * checked as soon as the queue is empty.
   */
  private isInDoubt = false;

  /** Batches are handled one after another: a later one knows better what became of a path. */
  private batches: Promise<unknown> = Promise.resolve();
  /** Of two windows that save the same text at once, the second must find what the first has written. */
  private readonly saves = new Turns();
  /** For each running scan, the paths that changed since it began. */
  private readonly changedDuring = new Set<Set<string>>();

  constructor(
    private readonly binding: EngineBinding,
    private readonly api: EngineApi,
    private readonly store: LocalStore,
    private readonly hooks: EngineHooks,
  ) {
    const { workspaceId, localPath, excludePatterns } = binding;
    this.exclude = new ExcludeMatcher(excludePatterns);
    this.indexer = new IndexReporter(
      api,
      store,
      workspaceId,
      localPath,
      () => binding.bindingEpoch,
      (count) => hooks.onRelocated?.(workspaceId, count),
    );
  }

  get workspaceId(): string {
    return this.binding.workspaceId;
  }

  get localRoot(): string {
    return this.binding.localPath;
  }

  get bindingEpoch(): number {
    return this.binding.bindingEpoch;
  }

  get excludeMatcher(): ExcludeMatcher {
    return this.exclude;
  }

  get awaitingDeleteConfirmation(): boolean {
    return this.pendingDeletes.length > 0;
  }

  get pendingDeleteCount(): number {
    return this.pendingDeletes.length;
  }

  // State

  snapshot({ queued, failed } = this.store.countOps(this.workspaceId)): SyncStatusSnapshot {
    const { store, workspaceId, phase, session } = this;
    const lastSyncAt = store.lastSyncAt(workspaceId);
    const draining = phase === 'indexing' && session.total > 0;
    return {
      workspaceId,
      phase,
      message: this.message,
      queueLength: queued,
      currentFile: this.currentFile,
      progress: draining ? Math.min(100, (session.done / session.total) * 100) : 0,
      sessionDone: session.done,
      sessionTotal: session.total,
      lastCursor: store.getCursor(workspaceId),
      lastSyncAt: lastSyncAt === null ? null : new Date(lastSyncAt).toISOString(),
      errorCount: failed,
      skippedCount: store.countSkipped(workspaceId),
      awaitingDeleteConfirmation: this.awaitingDeleteConfirmation,
      pendingDeleteCount: this.pendingDeleteCount,
    };
  }

  emit(counts = this.store.countOps(this.workspaceId)): void {
    this.hooks.onStatus(this.snapshot(counts));
  }

  /** A paused engine goes on saying so whatever ends meanwhile: only that phase offers to resume it. */
  setPhase(phase: SyncPhase, message = ''): void {
    if (this.paused) this.emit();
    else this.enter(phase, message);
  }

  private enter(phase: SyncPhase, message: string): void {
    this.phase = phase;
    this.message = message;
    this.emit();
  }

  // Lifecycle

  /** Returns once the folder is watched; catching up goes on. */
  async start(): Promise<void> {
    const turn = ++this.turn;
    const found = await isThere(this.localRoot).catch(() => true);
    // Whoever paused or stopped meanwhile has the last word.
    if (turn !== this.turn) return;
    if (!found) {
      this.enter('error', missingRoot(this.localRoot));
      return;
    }
    this.paused = false;
    this.startWatching();
    this.startLoops();
    this.setPhase('idle', '已连接');
    void this.tick();
    void this.catchUp();
  }

  resume(): Promise<void> {
    return this.start();
  }

  startWatching(): void {
    if (this.watcher) return;
    const { exclude } = this;
    const watcher = new WorkspaceWatcher({
      localRoot: this.localRoot,
      isExcluded: (relPath, isDir) => exclude.isExcluded(relPath, isDir),
      onEvents: (events) => void this.handleEvents(events),
      onBlindSpot: () => {
        if (this.watcher === watcher) this.watchAnew();
      },
    });
    this.watcher = watcher;
    watcher.start();
  }

  startLoops(): void {
    this.tickTimer ??= setInterval(() => void this.tick(), TICK_MS);
    this.manifestTimer ??= setInterval(() => void this.manifestCheck(), MANIFEST_INTERVAL_MS);
  }

  /**
   * Returns when the watch is over, what it had collected is queued, and no report is under way that would still write
   * to the baseline, unless the service keeps it waiting.
   */
  async stop(): Promise<void> {
    this.turn++;
    this.paused = true;
    if (this.tickTimer) clearInterval(this.tickTimer);
    if (this.manifestTimer) clearInterval(this.manifestTimer);
    this.tickTimer = null;
    this.manifestTimer = null;
    await this.stopWatching();
    await this.batches;
    await Promise.race([this.pass, wait(STOP_WAIT_MS, undefined, { ref: false })]);
    this.enter('paused', '已停止');
  }

  pause(): void {
    this.turn++;
    this.paused = true;
    void this.stopWatching();
    this.enter('paused', '已暂停：手机和其他设备看到的目录不再更新，恢复后会补报暂停期间的改动');
  }

  setGateContext(excludePatterns: readonly string[]): void {
    this.exclude = new ExcludeMatcher(excludePatterns);
    if (this.watcher) this.watchAnew();
  }

  private watchAnew(): void {
    void this.stopWatching();
    this.startWatching();
    void this.reconcileWhenWatching();
  }

  private async stopWatching(): Promise<void> {
    const { watcher } = this;
    this.watcher = null;
    // A watch that fails to close delivers nothing more either.
    await watcher?.stop().catch(() => {});
  }

  private async catchUp(): Promise<void> {
    await this.reconcileWhenWatching();
    if (!this.binding.epochChanged || this.paused) return;
    this.binding.epochChanged = false;
    await this.manifestCheck();
    if (this.paused) {
      this.binding.epochChanged = true;
      return;
    }
    this.store.setSetting(`host-epoch-checked:${this.workspaceId}`, this.bindingEpoch);
  }

  /** A change between the scan's look at a file and the start of the watch would be seen by neither. */
  private async reconcileWhenWatching(): Promise<number> {
    await this.watcher?.ready;
    // A scan under way began before this watch, or under other rules.
    await this.reconciling;
    return this.reconcileLocal();
  }

  // Changes on disk

  handleEvents(events: readonly WatchEvent[]): Promise<void> {
    const handled = this.batches.then(() => this.handleBatch(events));
    this.batches = handled.catch(() => {});
    return handled;
  }

  private async handleBatch(events: readonly WatchEvent[]): Promise<void> {
    const at = Date.now();
    const deletions = events.filter(({ kind, relPath }) => isDeletion(kind) && !isNimbraTempName(relPath));
    for (const changed of this.changedDuring) for (const { relPath } of events) changed.add(toNfc(relPath));
    for (const { kind, relPath } of events) {
      if (relPath.startsWith(WATCHER_ERROR)) {
        this.setPhase('error', `文件监听出错：${relPath.slice(WATCHER_ERROR.length)}`);
        continue;
      }
      if (isDeletion(kind) || isNimbraTempName(relPath)) continue;
      const stats = await stat(join(this.localRoot, relPath)).catch(() => null);
      // Reading a pipe or a device could wait for ever.
      if (!stats?.isFile() && !stats?.isDirectory()) continue;
      const isDirectory = stats.isDirectory();
      const gate = this.gate(relPath, isDirectory);
      if (gate.ok) {
        this.store.clearSkipped(this.workspaceId, gate.relPath);
        this.enqueue(isDirectory ? 'mkdir' : 'upload', gate.relPath, at);
        if (isDirectory) deletions.push(...(await this.lostIn(gate.relPath)));
      } else if (gate.reason !== 'excluded') {
        this.skip(relPath, gate.reason, isDirectory ? 0 : stats.size, writtenExt(relPath), at);
        this.emit();
      }
    }
    for (const { relPath } of deletions) this.store.clearSkipped(this.workspaceId, relPath);
    if (deletions.length > 0) await this.queueDeletes(deletions, at);
    this.emit();
  }

  /** What a scan has found in a new folder and reported, but was gone before the watch could see into the folder. */
  private async lostIn(folder: string): Promise<WatchEvent[]> {
    const lost: WatchEvent[] = [];
    for (const { path } of this.store.indexUnder(this.workspaceId, folder)) {
      const isHere = await isThere(this.indexer.abs(path)).catch(() => true);
      if (!isHere) lost.push({ kind: 'unlink', relPath: path });
    }
    return lost;
  }

  /** A folder that seems to lose much at once may have been moved, emptied by mistake or unplugged. */
  async queueDeletes(deletions: readonly WatchEvent[], at: number): Promise<void> {
    const gone: string[] = [];
    for (const { relPath } of deletions) {
      // Disks may spell a name in another normal form than the catalogue.
      const path = toNfc(relPath);
      const reported = this.store.getIndex(this.workspaceId, path) || this.isBeingReported(path);
      if (reported && !(await this.isHosted(path))) gone.push(path);
    }
    // What is only told again must not slip past the question that it has raised.
    const held = new Set(this.pendingDeletes);
    if (gone.every((path) => held.has(path))) return;
    if (!(await isThere(this.localRoot))) {
      this.setPhase('error', missingRoot(this.localRoot));
      return;
    }
    const threshold = deleteThreshold(this.store.countIndexedFiles(this.workspaceId));
    if (gone.length <= threshold) {
      for (const path of gone) this.enqueue('delete', path, at);
      return;
    }
    this.pendingDeletes = gone;
    this.setPhase(
      'blocked',
      `检测到 ${gone.length} 个删除（阈值 ${threshold}）。为防止误删整个文件夹，已暂停上报，请在「目录中心」确认。`,
    );
  }

  /** It will be in the catalogue in a moment, whatever the baseline says now. */
  private isBeingReported(path: string): boolean {
    return this.currentFile === path || this.currentFile?.startsWith(`${path}/`) === true;
  }

  /** Queues the held deletions of what is still missing; returns how many that were. */
  async confirmPendingDeletes(): Promise<number> {
    const held = this.pendingDeletes;
    if (held.length > 0) await requireRoot(this.localRoot);
    const gone = await this.stillGone(held);
    const at = Date.now();
    const pace = pacer();
    for (const path of gone) {
      await pace();
      this.enqueue('delete', path, at);
    }
    // Another batch may have been held meanwhile, which nobody confirmed.
    if (this.pendingDeletes === held) this.pendingDeletes = [];
    this.setPhase('idle', '删除已确认并上报');
    void this.tick();
    return gone.length;
  }

  /** Whether the folder holds the path and the exclude rules let it into the catalogue. */
  private async isHosted(path: string): Promise<boolean> {
    return !isHiddenBy(this.exclude, path) && (await holdsPath(this.localRoot, path));
  }

  private async stillGone(paths: Iterable<string>): Promise<string[]> {
    const gone: string[] = [];
    for (const path of paths) if (!(await this.isHosted(path))) gone.push(path);
    return gone;
  }

  private enqueue(op: PendingOpKind, path: string, at: number): void {
    this.store.enqueue({ workspace_id: this.workspaceId, op, path, enqueued_at: at });
  }

  private skip(path: string, reason: SkippedFile['reason'], size: number, ext: string, at: number): void {
    this.store.recordSkipped({ workspace_id: this.workspaceId, path, reason, size, ext, detected_at: at });
  }

  // The queue

  /** One pass over the operations that are due; each is tried once. */
  async tick(): Promise<void> {
    if (this.busy || this.paused) return;
    this.pass = this.drain();
    await this.pass;
  }

  private async drain(): Promise<void> {
    const { session, store, workspaceId } = this;
    let ops = store.nextOps(workspaceId, TICK_BATCH);
    if (ops.length === 0) {
      this.settle(true);
      return;
    }
    if (!session.active) Object.assign(session, { active: true, done: 0, total: this.opsLeft() });
    this.busy = true;
    // What has failed may be due again before the pass ends; what must follow another operation has its turn later.
    const left = new Set<number>();
    try {
      while (ops.length > 0 && !this.paused) {
        this.setPhase('indexing', `正在更新目录 ${session.done}/${session.total}（剩 ${this.opsLeft()}）`);
        for (const op of ops) {
          if (this.paused) break;
          if (this.mustWait(op)) {
            left.add(op.id);
            continue;
          }
          const isDone = await this.run(op);
          if (!isDone) left.add(op.id);
          if (isFolderChange(op) && (!isDone || op.attempts > 0)) this.isInDoubt = true;
          session.done++;
          const counts = store.countOps(workspaceId);
          session.total = Math.max(session.total, session.done + counts.queued + counts.failed);
          this.emit(counts);
        }
        ops = store
          .nextOps(workspaceId, TICK_BATCH + left.size)
          .filter((op) => !left.has(op.id))
          .slice(0, TICK_BATCH);
      }
    } finally {
      this.currentFile = null;
      this.busy = false;
    }
    this.settle(false);
    if (!this.isInDoubt || this.opsLeft() > 0) return;
    this.isInDoubt = false;
    void this.manifestCheck();
  }

  /** Says what a pass leaves behind. Failed operations keep the session open, so that its total never shrinks. */
  private settle(nothingWasDue: boolean): void {
    const { phase, session } = this;
    const left = this.opsLeft();
    if (left === 0) session.active = false;
    if (left > 0 && phase === 'indexing') {
      this.setPhase('indexing', `已更新 ${session.done}/${session.total}，剩 ${left} 项按退避自动重试`);
    } else if ((left === 0 || nothingWasDue) && (phase === 'indexing' || phase === 'scanning')) {
      this.setPhase('idle', '目录已是最新');
    } else {
      this.emit();
    }
  }

  private opsLeft(): number {
    const { queued, failed } = this.store.countOps(this.workspaceId);
    return queued + failed;
  }

  private mustWait(op: PendingOp): boolean {
    const earlier = this.store.opsAhead(this.workspaceId).filter(({ id }) => id < op.id);
    return mustFollow(op, earlier);
  }

  /** False when the operation has failed and stays in the queue. */
  private async run(op: PendingOp): Promise<boolean> {
    this.currentFile = op.path;
    this.store.markOpRunning(op.id);
    try {
      await this.perform(op);
      this.store.markOpDone(op.id);
      return true;
    } catch (error) {
      return this.handleOpError(op, error);
    }
  }

  private async perform({ op, path, new_path }: PendingOp): Promise<void> {
    switch (op) {
      case 'upload':
      case 'mkdir':
        try {
          return await this.applyIndex(path);
        } catch (error) {
          if (codeOf(error) !== 'PATH_CASE_CONFLICT' || !(await this.followRespelling(path))) throw error;
          return this.applyIndex(path);
        }
      case 'move':
        await requireRoot(this.localRoot);
        return this.reportMove(path, new_path!);
      case 'delete':
        await requireRoot(this.localRoot);
        if (!(await this.isHosted(path))) return this.indexer.remove([path]);
        // The path has come back while the deletion waited; a folder may have come back with less in it.
        this.isInDoubt = true;
        return this.applyIndex(path);
    }
  }

  /**
   * A name of which only the letter case was changed is still in the catalogue as it was, where it keeps the new
   * spelling out. Moves it, with everything that hangs on it; false when nothing was in the way but another file.
   */
  private async followRespelling(path: string): Promise<boolean> {
    let hasMoved = false;
    const segments = path.split('/');
    for (let depth = 1; depth <= segments.length; depth++) {
      const place = segments.slice(0, depth).join('/');
      const former = this.store
        .allIndex(this.workspaceId)
        .find((row) => row.path !== place && row.path.toLowerCase() === place.toLowerCase());
      if (!former || (await holdsPath(this.localRoot, former.path))) continue;
      await this.indexer.move(former.path, place);
      hasMoved = true;
    }
    return hasMoved;
  }

  private async reportMove(from: string, to: string): Promise<void> {
    if (isHiddenBy(this.exclude, to)) return this.indexer.remove([from, to]);
    try {
      await this.indexer.move(from, to);
    } catch (error) {
      if (!isRefusal(error)) throw error;
      // The old place goes, and what lies at the new one is reported as if it had just come.
      const at = Date.now();
      this.enqueue('delete', from, at);
      for (const { path, type } of this.store.indexUnder(this.workspaceId, to)) {
        this.forgetNode(path);
        this.enqueue(type === 'dir' ? 'mkdir' : 'upload', path, at);
      }
    }
  }

  /** Reports a path as it is on disk now, unless the catalogue has it so already. */
  async applyIndex(path: string): Promise<void> {
    const file = this.indexer.abs(path);
    const row = this.store.getIndex(this.workspaceId, path);
    if (!(await isThere(file))) {
      if (!row) return;
      throw new Error(`本地文件已不存在：${path}`);
    }
    const stats = await stat(file);
    if (stats.isDirectory()) {
      await this.reportParent(path);
      return this.indexer.mkdir(path);
    }
    if (row?.node_id && row.size === stats.size && row.sha256 === (await sha256File(file))) {
      const mtime_ms = Math.floor(stats.mtimeMs);
      if (row.mtime_ms !== mtime_ms) this.store.upsertIndex({ ...row, mtime_ms });
      return;
    }
    await this.reportParent(path);
    await this.indexer.upsert(path);
    // A file in the place of a folder has taken away what the folder held.
    if (row?.type === 'dir') this.forgetContents(path);
  }

  /** A file brings its folders into the catalogue; without a baseline row nobody would report that they are gone. */
  private async reportParent(path: string): Promise<void> {
    const parent = parentOf(path);
    if (parent === '' || this.store.getIndex(this.workspaceId, parent)?.type === 'dir') return;
    await this.reportParent(parent);
    await this.indexer.mkdir(parent);
  }

  private forgetContents(path: string): void {
    for (const row of this.store.indexUnder(this.workspaceId, path)) {
      if (row.path !== path) this.store.deleteIndexPrefix(this.workspaceId, row.path);
    }
  }

  /** True when the operation is given up, false when it waits for its next attempt. */
  async handleOpError(op: Pick<PendingOp, 'id' | 'path' | 'attempts'>, error: unknown): Promise<boolean> {
    const { id, path, attempts } = op;
    const code = codeOf(error) ?? '';
    if (PERMANENT_INDEX_ERRORS.includes(code)) {
      this.store.markOpDone(id);
      const size = await stat(this.indexer.abs(path)).then(
        (stats) => stats.size,
        () => 0,
      );
      const reason = code === 'PATH_CASE_CONFLICT' ? 'case_conflict' : 'invalid';
      this.skip(path, reason, size, writtenExt(path), Date.now());
      return true;
    }
    this.store.markOpFailed(id, messageOf(error), retryDelay(attempts));
    if (code !== 'HOST_REPLACED') {
      this.setPhase('error', `${path}：${messageOf(error)}`);
      return false;
    }
    this.paused = true;
    this.enter('blocked', '本机已不是该空间的托管电脑（已被另一台电脑接管），已停止上报目录');
    this.hooks.onHostReplaced?.(this.workspaceId);
    return false;
  }

  retryOne(path: string): void {
    this.store.retryPath(this.workspaceId, path);
    void this.tick();
  }

  retryAll(): void {
    this.store.retryAll(this.workspaceId);
    void this.tick();
  }

  skippedList(): SkippedEntry[] {
    return this.store.listSkipped(this.workspaceId).map((row) => ({
      workspaceId: row.workspace_id,
      path: row.path,
      reason: row.reason,
      size: row.size ?? 0,
      ext: row.ext ?? '',
      detectedAt: row.detected_at,
    }));
  }

  ignoreSkipped(path: string): void {
    this.store.clearSkipped(this.workspaceId, path);
  }

  // Scans

  /** Compares the catalogue with the whole folder and repairs it; the disk is the truth. */
  async manifestCheck(): Promise<ManifestResult> {
    if (this.paused) return NO_DIFFERENCE;
    this.setPhase('scanning', '一致性自检中…');
    try {
      return await this.watchingChanges((changed) => this.compareWithService(changed));
    } catch (error) {
      if (!this.paused) this.setPhase('error', `${CHECK_FAILED}：${messageOf(error)}`);
      return NO_DIFFERENCE;
    }
  }

  private async compareWithService(changed: ReadonlySet<string>): Promise<ManifestResult> {
    await requireRoot(this.localRoot);
    const entries = await this.scanLocal({ complete: true });
    const conflicts = detectCaseConflicts(entries.map((entry) => entry.relPath));
    const items: ManifestItem[] = [];
    const unread: string[] = [];
    const pace = pacer();
    for (const { relPath, size, sha256, isDir } of entries) {
      await pace();
      if (isDir || conflicts.has(relPath)) continue;
      const gate = this.gate(relPath, false);
      if (!gate.ok) continue;
      if (sha256 === null) unread.push(gate.relPath);
      else items.push({ path: gate.relPath, size, sha256, type: 'file' });
    }
    const { onlyLocal, diff, onlyServer } = await compareManifest(this.api, this.workspaceId, items);

    // Files that appeared after the walk are on the service already, and no reason to delete anything.
    await requireRoot(this.localRoot);
    const gone = await this.stillGone(onlyServer);
    const held = this.pendingDeletes;
    const stillHeld = await this.stillGone(held);
    if (this.pendingDeletes === held) this.pendingDeletes = stillHeld;
    if (this.paused) return NO_DIFFERENCE;

    const at = Date.now();
    for (const path of new Set([...onlyLocal, ...diff])) {
      await pace();
      if (changed.has(path)) continue;
      this.forgetNode(path);
      this.enqueue('upload', path, at);
    }
    // Compared with the baseline as soon as they can be read.
    for (const path of unread) this.enqueue('upload', path, at);
    const threshold = deleteThreshold(Math.max(items.length, this.store.countIndexedFiles(this.workspaceId)));
    const waiting = new Set(this.pendingDeletes);
    if (gone.length > threshold) this.pendingDeletes = gone;
    // What already waits for the user's word goes on waiting for it.
    else for (const path of gone) if (!waiting.has(path)) this.enqueue('delete', path, at);

    const toReport = onlyLocal.size + diff.size;
    const isHolding = this.awaitingDeleteConfirmation;
    if (isHolding) {
      this.setPhase(
        'blocked',
        `服务端索引里有 ${gone.length} 项在本机文件夹中不存在，确认后才会从索引中删除`,
      );
    } else {
      this.setPhase('idle', `自检完成：待上报 ${toReport}，本机已不存在 ${gone.length}`);
    }
    if (toReport + (isHolding ? 0 : gone.length) > 0) void this.tick();
    return { onlyLocal: onlyLocal.size, onlyServer: gone.length, diff: diff.size };
  }

  /** Without a node the next report goes out whatever else the baseline says. */
  private forgetNode(path: string): void {
    const row = this.store.getIndex(this.workspaceId, path);
    if (row) this.store.upsertIndex({ ...row, node_id: null });
  }

  async fullScan(): Promise<{ total: number; indexable: number; skipped: number }> {
    // Without the folder nothing is scanned: what the engine says of it must not give way to "up to date".
    await requireRoot(this.localRoot).catch((error) => {
      this.setPhase('error', messageOf(error));
      throw error;
    });
    this.setPhase('scanning', '扫描本地文件夹…');
    const { total, indexable, queued } = await this.watchingChanges(async (changed) =>
      this.queueDifferences(
        await this.scanLocal(),
        changed,
        (entry, row) => row.sha256 === entry.sha256 && row.size === entry.size,
      ),
    );
    const skipped = total - indexable;
    const summary = `扫描完成：共 ${indexable} 项，${queued} 项需要更新`;
    this.setPhase(
      queued > 0 ? 'indexing' : 'idle',
      skipped > 0 ? `${summary}，${skipped} 项未进索引` : summary,
    );
    void this.tick();
    return { total, indexable, skipped };
  }

  /**
   * Queues what changed while nobody watched. It never infers a deletion: what is missing may lie on a disk that is
   * not there right now.
   */
  async reconcileLocal(): Promise<number> {
    if (this.reconciling || this.paused) return 0;
    this.reconciling = this.queueOfflineChanges();
    try {
      return await this.reconciling;
    } finally {
      this.reconciling = null;
    }
  }

  private async queueOfflineChanges(): Promise<number> {
    try {
      const queued = await this.watchingChanges(async (changed) => {
        const entries = await this.scanLocal({ hash: false });
        if (this.paused) return null;
        const isSame = (entry: ScanEntry, row: LocalIndexRow) =>
          row.type === 'file' && row.size === entry.size && row.mtime_ms === entry.mtimeMs;
        return (await this.queueDifferences(entries, changed, isSame)).queued;
      });
      if (queued) {
        this.setPhase('indexing', `发现 ${queued} 项离线期间的本地改动，正在更新目录`);
        void this.tick();
      } else if (queued === 0) {
        this.emit();
      }
      return queued ?? 0;
    } catch (error) {
      this.setPhase('error', `本地补扫失败：${messageOf(error)}`);
      return 0;
    }
  }

  /** What binding the folder would report; changes nothing. */
  async prescan(): Promise<PrescanResult> {
    const entries = await this.scanLocal({ hash: false });
    const conflicts = detectCaseConflicts(entries.map((entry) => entry.relPath));
    const counts = { files: 0, dirs: 0, bytes: 0 };
    const skipped: PrescanResult['skipped'][number][] = [];
    const pace = pacer();
    for (const { relPath, isDir, size, ext } of entries) {
      await pace();
      const gate = this.gate(relPath, isDir);
      if (conflicts.has(relPath)) skipped.push({ path: relPath, reason: 'case_conflict', ext, size });
      else if (!gate.ok) skipped.push({ path: relPath, reason: gate.reason, ext, size });
      else if (isDir) counts.dirs++;
      else {
        counts.files++;
        counts.bytes += size;
      }
    }
    return { total: entries.length, indexable: counts.files + counts.dirs, ...counts, skipped };
  }

  /** The folder's entries; digests of unchanged files come from the baseline. */
  scanLocal(options: { hash?: boolean; complete?: boolean } = {}): Promise<ScanEntry[]> {
    const { hash = true, complete = false } = options;
    return walkFolder(this.localRoot, {
      exclude: this.exclude,
      complete,
      knownDigest: hash
        ? (relPath, size, mtimeMs) => {
            const row = this.store.getIndex(this.workspaceId, toNfc(relPath));
            return row?.size === size && row.mtime_ms === mtimeMs ? row.sha256 : null;
          }
        : undefined,
    });
  }

  private gate(relPath: string, isDirectory: boolean): GateResult {
    const gate = evaluateGates({ relPath, isDirectory }, this.exclude);
    // Windows and Linux do not find a name that macOS wrote decomposed under the catalogue's spelling.
    const isLost = gate.ok && gate.relPath !== relPath && !existsSync(this.indexer.abs(gate.relPath));
    return isLost ? { ok: false, reason: 'case_conflict', detail: '名称在磁盘上是另一种写法' } : gate;
  }

  /** The path under which a scanned entry enters the catalogue, or null when it is recorded as skipped. */
  admit(entry: ScanEntry, conflicts: ReadonlySet<string>, at: number): string | null {
    const { relPath, isDir, size, ext } = entry;
    if (conflicts.has(relPath)) {
      this.skip(relPath, 'case_conflict', size, ext, at);
      return null;
    }
    const gate = this.gate(relPath, isDir);
    if (gate.ok) {
      this.store.clearSkipped(this.workspaceId, gate.relPath);
      return gate.relPath;
    }
    if (gate.reason !== 'excluded') this.skip(relPath, gate.reason, size, ext, at);
    return null;
  }

  private async queueDifferences(
    entries: readonly ScanEntry[],
    changed: ReadonlySet<string>,
    isSame: (entry: ScanEntry, row: LocalIndexRow) => boolean,
  ): Promise<{ total: number; indexable: number; queued: number }> {
    const conflicts = detectCaseConflicts(entries.map((entry) => entry.relPath));
    const pace = pacer();
    const at = Date.now();
    let indexable = 0;
    let queued = 0;
    for (const entry of entries) {
      await pace();
      const path = this.admit(entry, conflicts, at);
      if (path === null) continue;
      indexable++;
      const row = this.store.getIndex(this.workspaceId, path);
      const isKnown = row && (entry.isDir ? row.type === 'dir' : isSame(entry, row));
      if (isKnown || changed.has(path)) continue;
      this.enqueue(entry.isDir ? 'mkdir' : 'upload', path, at);
      queued++;
    }
    return { total: entries.length, indexable, queued };
  }

  /**
   * Runs a scan with the set of paths that change meanwhile. The watcher has queued those with what it knows, which is
   * newer than what the scan saw.
   */
  private async watchingChanges<T>(scan: (changed: ReadonlySet<string>) => Promise<T>): Promise<T> {
    const changed = new Set<string>();
    this.changedDuring.add(changed);
    try {
      return await scan(changed);
    } finally {
      this.changedDuring.delete(changed);
    }
  }

  // Editor saves

  /** Saves a text into the folder; the caller has checked the path. The watcher reports the change. */
  writeLocal(path: string, text: string, options: Omit<WriteOptions, 'root'> = {}): Promise<string> {
    const root = this.indexer.abs('');
    return this.saves.take(path, () => saveText(this.indexer.abs(path), path, text, { ...options, root }));
  }
}

/** Whether the service has answered that it will not do this, now or later. */
const isRefusal = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 422 || PERMANENT_INDEX_ERRORS.includes(error.code));

const isFolderChange = ({ op }: PendingOp): boolean => op === 'move' || op === 'delete';

const isDeletion = (kind: WatchEvent['kind']): boolean => kind === 'unlink' || kind === 'unlinkDir';

/** The extension as the name spells it. */
function writtenExt(path: string): string {
  const name = nameOf(path);
  return name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '';
}
