import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ExcludeMatcher } from './exclude';
import { type WatchEvent, WorkspaceWatcher } from './watcher';

let root: string;
let watcher: WorkspaceWatcher;
let batches: string[][];

async function watchFolder(debounceMs: number, stabilityThreshold = 0): Promise<void> {
  const exclude = new ExcludeMatcher(['cache/', '*.tmp']);
  watcher = new WorkspaceWatcher({
    localRoot: root,
    isExcluded: (path, isDir) => exclude.isExcluded(path, isDir),
    onEvents: (events: WatchEvent[]) => batches.push(events.map(({ kind, relPath }) => `${kind} ${relPath}`)),
    debounceMs,
    stabilityThreshold,
  });
  watcher.start();
  await watcher.ready;
}

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'watch-'));
  batches = [];
});
afterEach(async () => {
  await watcher.stop();
  rmSync(root, { recursive: true, force: true });
});

const write = (path: string, text = path) => writeFileSync(join(root, path), text);
const seen = (...events: string[]) => vi.waitFor(() => expect(batches.flat()).toEqual(events));

test('existing and excluded entries are silent, changes are not', async () => {
  write('old.md');
  mkdirSync(join(root, 'cache'));
  await watchFolder(20);
  write('cache/x.md');
  write('x.tmp');
  write('old.md', '改过');
  await seen('change old.md');
  write('new.md');
  await seen('change old.md', 'add new.md');
});

test('a batch ends a while after its first event, whatever comes later', async () => {
  await watchFolder(1000);
  let made = 0;
  // Were the time counted from the last event, nothing would ever come.
  for (; batches.length === 0; made++) {
    mkdirSync(join(root, `${made}`));
    await wait(25);
  }
  await vi.waitFor(() => expect(batches.flat()).toHaveLength(made));
  expect(batches.length).toBeLessThan(made);
});

test('a file is handed over once it has stopped growing, its deletion at once', async () => {
  await watchFolder(20, 3000);
  write('a.md');
  for (let i = 0; i < 6; i++) {
    await wait(150);
    appendFileSync(join(root, 'a.md'), '又一句');
    expect(batches).toEqual([]);
  }
  await seen('add a.md');
  write('b.md');
  await wait(50);
  rmSync(join(root, 'b.md'));
  await seen('add a.md', 'unlink b.md');
});

test('what went before the watch had met it is told all the same: a scan may have seen it', async () => {
  await watchFolder(1000);
  for (const path of ['x.tmp', 'a.md']) {
    write(path);
    rmSync(join(root, path));
  }
  await seen('unlink a.md');
});

test('stopping hands over the open batch, and nothing after it', async () => {
  await watchFolder(50_000);
  const timers = vi.spyOn(globalThis, 'setTimeout');
  mkdirSync(join(root, 'dir'));
  await vi.waitFor(() => expect(timers).toHaveBeenCalledWith(expect.any(Function), 50_000));
  timers.mockRestore();
  const stopped = watcher.stop();
  expect(batches).toEqual([['addDir dir']]);
  await stopped;
  mkdirSync(join(root, 'later'));
  await wait(100);
  expect(batches).toHaveLength(1);
  expect(watcher.active).toBe(false);
});
