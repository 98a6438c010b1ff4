import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { LocalStore } from '../../core/store/local-store';
import { type EngineApi, WorkspaceEngine } from '../../core/sync/engine';
import type { Figure } from './figure';

const FILES = 10_000;
const FOLDERS = 100;
const LARGE = 512 * 1024 * 1024;

/** 10,000 files of 20 KB on average, each with a text of its own. */
function writeBook(root: string): void {
  const line = '夜色从山脊上漫下来，他听见远处有人在唱一支没有词的歌。\n';
  for (let i = 0; i < FILES; i++) {
    const dir = join(root, `卷${i % FOLDERS}`);
    if (i < FOLDERS) mkdirSync(dir, { recursive: true });
    writeFileSync(join(dir, `第${i}章.md`), `第${i}章\n${line.repeat(90 + ((i * 7919) % 290))}`);
  }
}

/** Seconds that hashing the same files takes with the system's own tool. */
function sha256sum(root: string): number {
  const start = performance.now();
  const { status } = spawnSync('sh', ['-c', 'find . -type f -print0 | xargs -0 sha256sum > /dev/null'], {
    cwd: root,
  });
  if (status !== 0) throw new Error('sha256sum is missing');
  return (performance.now() - start) / 1000;
}

const median = (values: number[]): number => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

export default async function scan(): Promise<Figure[]> {
  const dir = mkdtempSync(join(tmpdir(), 'bench-scan-'));
  const root = join(dir, 'book');
  try {
    writeBook(root);
    const hashed = median([sha256sum(root), sha256sum(root), sha256sum(root)]);

    const times: number[] = [];
    let longest = 0;
    for (let round = 0; round < 3; round++) {
      const { engine, compared, close } = await open(join(dir, `store-${round}`), root);
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      const start = performance.now();
      await engine.manifestCheck();
      times.push((performance.now() - start) / 1000);
      delay.disable();
      longest = Math.max(longest, delay.max / 1e6);
      if (compared.files !== FILES) throw new Error(`${compared.files} files compared`);
      close();
    }
    const scanned = median(times);

    const large = join(dir, 'large');
    mkdirSync(large);
    writeFileSync(join(large, '录音.wav'), '');
    truncateSync(join(large, '录音.wav'), LARGE);
    const { engine, close } = await open(join(dir, 'store-large'), large);
    const grown = await memoryOf(() => engine.manifestCheck());
    close();

    return [
      {
        name: 'first check of 10,000 files against sha256sum',
        ratio: scanned / hashed,
        aim: 'at most 1.5',
        measured: `${scanned.toFixed(2)} s against ${hashed.toFixed(2)} s`,
      },
      {
        name: 'longest block of the event loop during that check, against 50 ms',
        ratio: longest / 50,
        aim: 'under 1',
        measured: `${longest.toFixed(0)} ms`,
      },
      {
        name: 'memory that checking one large file takes, against its size',
        ratio: grown / LARGE,
        aim: 'under 0.1',
        measured: `${(grown / 1e6).toFixed(0)} MB against ${(LARGE / 1e6).toFixed(0)} MB`,
      },
    ];
  } finally {
    rmSync(dir, { recursive: true, force: true });
  }
}

/** An engine that hashes every file, as its baseline is empty, and finds that the service has them all. */
async function open(storeDir: string, root: string) {
  const store = await LocalStore.open(storeDir);
  const binding = {
    workspaceId: 'bench',
    localPath: root,
    excludePatterns: [],
    bindingEpoch: 1,
    epochChanged: false,
  };
  const compared = { files: 0 };
  const never = () => new Promise<never>(() => {});
  const api: EngineApi = {
    manifest: async (_, items) => {
      compared.files += items.length;
      return { onlyLocal: [], diff: [], onlyServer: [] };
    },
    reportIndex: never,
    reportRelocations: never,
  };
  const engine = new WorkspaceEngine(binding, api, store, { onStatus: () => {} });
  return {
    engine,
    compared,
    close: () => {
      engine.pause();
      store.close();
    },
  };
}

/** The highest growth of the process's memory during some work. */
async function memoryOf(work: () => Promise<unknown>): Promise<number> {
  globalThis.gc?.();
  const before = process.memoryUsage.rss();
  let peak = before;
  const timer = setInterval(() => {
    peak = Math.max(peak, process.memoryUsage.rss());
  }, 5);
  await work();
  clearInterval(timer);
  return Math.max(peak, process.memoryUsage.rss()) - before;
}
