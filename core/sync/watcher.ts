import { relative, sep } from 'node:path';
import { type FSWatcher, watch } from 'chokidar';
import { messageOf } from '../../common/errors';

export type WatchEventKind = 'add' | 'change' | 'unlink' | 'addDir' | 'unlinkDir';

export interface WatchEvent {
  readonly kind: WatchEventKind;
  /** Relative to the root, "/" between segments, as the disk spells it. */
  readonly relPath: string;
}

export interface WatcherOptions {
  readonly localRoot: string;
  readonly isExcluded: (relPath: string, isDir: boolean) => boolean;
  readonly onEvents: (events: WatchEvent[]) => void;
  /** How long a file's size must stay the same before it counts as written. */
  readonly stabilityThreshold?: number;
  /** How long a batch collects events after its first one. */
  readonly debounceMs?: number;
}

const POLL_MS = 200;
const KINDS: readonly WatchEventKind[] = ['add', 'change', 'unlink', 'addDir', 'unlinkDir'];

/** Begins the path of an event that reports a failure of the watch itself. */
export const WATCHER_ERROR = '!watcher-error:';

/** Watches a folder and everything below it, and hands over what changed in batches, one event per path. */
export class WorkspaceWatcher {
  /** Settled once every change from then on is noticed, or the watch is over. */
  ready: Promise<void> = Promise.resolve();
  private watch: FSWatcher | null = null;
  private timer: NodeJS.Timeout | null = null;
  private readonly pending = new Map<string, WatchEvent>();

  constructor(private readonly options: WatcherOptions) {}

  get active(): boolean {
    return this.watch !== null;
  }

  start(): void {
    if (this.watch) return;
    const { localRoot, isExcluded, stabilityThreshold = 800 } = this.options;
    const watcher = watch(localRoot, {
      persistent: true,
      ignoreInitial: true,
      atomic: false,
      awaitWriteFinish: { stabilityThreshold, pollInterval: Math.min(POLL_MS, stabilityThreshold) },
      ignored: (path, stats) => {
        const relPath = this.rel(path);
        if (relPath === '' || relPath === '.') return false;
        const isDir = stats
          ? stats.isDirectory()
          : !relPath.slice(relPath.lastIndexOf('/') + 1).includes('.');
        return isExcluded(relPath, isDir);
      },
    });
    this.watch = watcher;
    this.ready = new Promise((resolve) => {
      watcher.once('ready', resolve);
      this.release = resolve;
    });
    for (const kind of KINDS)
      watcher.on(kind, (path: string) => this.collect({ kind, relPath: this.rel(path) }));
    watcher.on('error', (error) => {
      this.options.onEvents([{ kind: 'change', relPath: WATCHER_ERROR + messageOf(error) }]);
    });
  }

  private release: () => void = () => {};

  /** What was collected is handed over first, so that a pause loses no change. */
  async stop(): Promise<void> {
    this.deliver();
    const { watch } = this;
    this.watch = null;
    this.release();
    await watch?.close();
  }

  rel(path: string): string {
    return relative(this.options.localRoot, path).split(sep).join('/');
  }

  private collect(event: WatchEvent): void {
    if (event.relPath === '') return;
    this.pending.set(event.relPath, event);
    this.timer ??= setTimeout(() => this.deliver(), this.options.debounceMs ?? 500);
  }

  private deliver(): void {
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
    const events = [...this.pending.values()];
    this.pending.clear();
    if (events.length > 0) this.options.onEvents(events);
  }
}
