import { stat } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { codeOf, messageOf } from '../../common/errors';
import { parentOf } from '../../common/paths';
import { UP_TO_DATE } from '../../common/records/sync';
import { holdsPath, isThere, requireRoot } from '../disk/presence';
import { ApiError } from '../net/api-session';
import { RETRY_CAP_MS } from '../store/local-store';
import type { PendingOp } from '../store/rows';
import { sha256File } from './disk-reader';
import { type HostedFolder, writtenExt } from './folder';
import { mustFollow } from './op-order';
import type { IndexReporter } from './reporter';
import type { EngineState } from './state';

const TICK_BATCH = 8;
const STOP_WAIT_MS = 3000;
const PERMANENT_INDEX_ERRORS = ['INVALID_ARGUMENT', 'PATH_CONFLICT', 'PATH_CASE_CONFLICT', 'INVALID_OP'];

/** How long a failed operation waits, by the number of its failures before this one. */
export const retryDelay = (attempts: number): number => Math.min(RETRY_CAP_MS, 1000 * 2 ** attempts);

export interface QueueHooks {
  /** Compares the catalogue with the folder. */
  readonly check: () => Promise<unknown>;
  /** The service takes no more reports from this computer. */
  readonly onReplaced: () => void;
}

/** Reports what waits in the store's queue, one operation after another, each as the disk is by then. */
export class ReportQueue {
  private pass: Promise<void> = Promise.resolve();
  private isBusy = false;
  /** Changes only wait until the service has had time to say whether this computer still hosts the folder. */
  isHeld = false;
  /** Somebody has reason to doubt the catalogue; it can be checked only when nothing is left to report. */
  private isCheckDue = false;

  constructor(
    private readonly folder: HostedFolder,
    private readonly indexer: IndexReporter,
    private readonly state: EngineState,
    private readonly hooks: QueueHooks,
  ) {}

  checkWhenEmpty(): void {
    this.isCheckDue = true;
  }

  /** One pass over the operations that are due; each is tried once. */
  async run(): Promise<void> {
    if (this.isBusy || this.isHeld || !this.state.isRunning) return;
    this.pass = this.drain();
    await this.pass;
  }

  /** Settled when no report is under way, unless the service keeps it waiting. */
  async idle(): Promise<void> {
    await Promise.race([this.pass, wait(STOP_WAIT_MS, undefined, { ref: false })]);
  }

  private async drain(): Promise<void> {
    const { folder, state } = this;
    const { session } = state;
    const { store, workspaceId } = folder;
    let ops = store.nextOps(workspaceId, TICK_BATCH);
    if (ops.length === 0) {
      this.settle(true);
      return this.checkIfDue();
    }
    if (!session.active) Object.assign(session, { active: true, done: 0, total: this.opsLeft() });
    this.isBusy = true;
    // What has failed may be due again before the pass ends; what must follow another operation has its turn later.
    const left = new Set<number>();
    try {
      while (ops.length > 0 && state.isRunning) {
        state.say('indexing', `正在更新目录 ${session.done}/${session.total}（剩 ${this.opsLeft()}）`);
        for (const op of ops) {
          if (!state.isRunning) break;
          if (this.mustWait(op)) {
            left.add(op.id);
            continue;
          }
          const isDone = await this.attempt(op);
          if (!isDone) left.add(op.id);
          if (isFolderChange(op) && (!isDone || op.attempts > 0)) this.isCheckDue = true;
          session.done++;
          const counts = store.countOps(workspaceId);
          session.total = Math.max(session.total, session.done + counts.queued + counts.failed);
          state.emit(counts);
        }
        ops = store
          .nextOps(workspaceId, TICK_BATCH + left.size)
          .filter((op) => !left.has(op.id))
          .slice(0, TICK_BATCH);
      }
    } finally {
      state.currentFile = null;
      this.isBusy = false;
    }
    this.settle(false);
    this.checkIfDue();
  }

  private checkIfDue(): void {
    if (!this.isCheckDue || !this.state.isRunning || this.opsLeft() > 0) return;
    this.isCheckDue = false;
    void this.hooks.check();
  }

  /** Says what a pass leaves behind. Failed operations keep the session open, so that its total never shrinks. */
  private settle(nothingWasDue: boolean): void {
    const { state } = this;
    const { phase, session } = state;
    const left = this.opsLeft();
    if (left === 0) session.active = false;
    if (left > 0 && phase === 'indexing') {
      state.say('indexing', `已更新 ${session.done}/${session.total}，剩 ${left} 项按退避自动重试`);
    } else if ((left === 0 || nothingWasDue) && (phase === 'indexing' || phase === 'scanning')) {
      state.say('idle', UP_TO_DATE);
    } else {
      state.emit();
    }
  }

  private opsLeft(): number {
    const { queued, failed } = this.state.counts();
    return queued + failed;
  }

  private mustWait(op: PendingOp): boolean {
    const earlier = this.folder.store.opsAhead(this.folder.workspaceId).filter(({ id }) => id < op.id);
    return mustFollow(op, earlier);
  }

  /** False when the operation has failed and stays in the queue. */
  private async attempt(op: PendingOp): Promise<boolean> {
    this.state.currentFile = op.path;
    this.folder.store.markOpRunning(op.id);
    try {
      await this.perform(op);
      this.folder.store.markOpDone(op.id);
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
        await requireRoot(this.folder.root);
        return this.reportMove(path, new_path!);
      case 'delete':
        await requireRoot(this.folder.root);
        if (!(await this.folder.hosts(path))) return this.indexer.remove([path]);
        // The path has come back while the deletion waited; a folder may have come back with less in it.
        this.isCheckDue = true;
        return this.applyIndex(path);
    }
  }

  /**
   * A name of which only the letter case was changed is still in the catalogue as it was, where it keeps the new
   * spelling out. Moves it, with everything that hangs on it; false when nothing was in the way but another file.
   */
  private async followRespelling(path: string): Promise<boolean> {
    const { store, workspaceId } = this.folder;
    let hasMoved = false;
    const segments = path.split('/');
    for (let depth = 1; depth <= segments.length; depth++) {
      const place = segments.slice(0, depth).join('/');
      const former = store
        .allIndex(workspaceId)
        .find((row) => row.path !== place && row.path.toLowerCase() === place.toLowerCase());
      if (!former || (await holdsPath(this.folder.root, former.path))) continue;
      await this.indexer.move(former.path, place);
      store.renameIndexPrefix(workspaceId, former.path, place);
      hasMoved = true;
    }
    return hasMoved;
  }

  private async reportMove(from: string, to: string): Promise<void> {
    if (await this.folder.hides(to)) return this.indexer.remove([from, to]);
    await this.reportParent(to);
    // Whether all that the folder holds was there to be moved, the service does not say.
    if (this.folder.row(to)?.type === 'dir') this.isCheckDue = true;
    try {
      await this.indexer.move(from, to);
    } catch (error) {
      if (!isRefusal(error)) throw error;
      // The old place goes, and what lies at the new one is reported as if it had just come.
      const at = Date.now();
      this.folder.enqueue('delete', from, at);
      for (const { path, type } of this.folder.store.indexUnder(this.folder.workspaceId, to)) {
        this.folder.forgetNode(path);
        this.folder.enqueue(type === 'dir' ? 'mkdir' : 'upload', path, at);
      }
    }
  }

  /** Reports a path as it is on disk now, unless the catalogue has it so already. */
  async applyIndex(path: string): Promise<void> {
    const file = this.folder.abs(path);
    const row = this.folder.row(path);
    if (!(await isThere(file))) {
      // Whether its entry may go is for the check to say, which knows what else is missing.
      await requireRoot(this.folder.root);
      if (row) this.isCheckDue = true;
      return;
    }
    const stats = await stat(file);
    if (stats.isDirectory()) {
      await this.reportParent(path);
      return this.indexer.mkdir(path);
    }
    if (row?.node_id && row.size === stats.size && row.sha256 === (await sha256File(file))) {
      const mtime_ms = Math.floor(stats.mtimeMs);
      if (row.mtime_ms !== mtime_ms) this.folder.store.upsertIndex({ ...row, mtime_ms });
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
    if (parent === '' || this.folder.row(parent)?.type === 'dir') return;
    await this.reportParent(parent);
    await this.indexer.mkdir(parent);
    // What was moved into it may have moved on, and the folder have gone, before anybody knew of it.
    if (!(await isThere(this.folder.abs(parent)))) this.isCheckDue = true;
  }

  private forgetContents(path: string): void {
    for (const row of this.folder.store.indexUnder(this.folder.workspaceId, path)) {
      if (row.path !== path) this.folder.store.deleteIndexPrefix(this.folder.workspaceId, row.path);
    }
  }

  /** True when the operation is given up, false when it waits for its next attempt. */
  async handleOpError(op: Pick<PendingOp, 'id' | 'path' | 'attempts'>, error: unknown): Promise<boolean> {
    const { id, path, attempts } = op;
    const code = codeOf(error) ?? '';
    if (PERMANENT_INDEX_ERRORS.includes(code)) {
      this.folder.store.markOpDone(id);
      const size = await stat(this.folder.abs(path)).then(
        (stats) => stats.size,
        () => 0,
      );
      const reason = code === 'PATH_CASE_CONFLICT' ? 'case_conflict' : 'invalid';
      this.folder.skip(path, reason, size, writtenExt(path), Date.now());
      return true;
    }
    this.folder.store.markOpFailed(id, messageOf(error), retryDelay(attempts));
    if (code !== 'HOST_REPLACED') {
      this.state.say('error', `${path}：${messageOf(error)}`);
      return false;
    }
    this.state.enter(
      'replaced',
      'blocked',
      '本机已不是该空间的托管电脑（已被另一台电脑接管），已停止上报目录',
    );
    this.hooks.onReplaced();
    return false;
  }
}

/** Whether the service has answered that it will not do this, now or later. */
const isRefusal = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 422 || PERMANENT_INDEX_ERRORS.includes(error.code));

const isFolderChange = ({ op }: PendingOp): boolean => op === 'move' || op === 'delete';
