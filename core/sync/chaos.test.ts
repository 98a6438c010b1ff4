import { appendFileSync, mkdirSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { Bench } from '../../stand-ins/service/testing';
import { Desk } from './testing';

const bench = new Bench();
let desk: Desk;

afterEach(async () => {
  await desk.close();
  await bench.remove();
});

/** Random writes, appends, renames and deletions below a folder, with the same outcome for the same seed. */
class Writer {
  private state: number;
  private made = 0;
  readonly files = new Set<string>();
  readonly dirs = new Set<string>(['']);

  constructor(
    private readonly root: string,
    seed: number,
  ) {
    this.state = seed;
  }

  private random(below: number): number {
    this.state = (Math.imul(this.state, 1_103_515_245) + 12_345) >>> 0;
    return (this.state >>> 8) % below;
  }

  private pick(from: Set<string>): string | undefined {
    return [...from][this.random(from.size)];
  }

  step(): void {
    const action = this.random(20);
    const file = this.pick(this.files);
    const dir = this.pick(this.dirs)!;
    const fresh = join(dir, `${this.made++}${['.md', '.txt', '.png', '~', ''][this.random(5)]}`);
    if (action < 8 || !file) this.write(fresh);
    else if (action < 12) appendFileSync(join(this.root, file), `又写了${this.made}句。\n`);
    else if (action < 14) this.rename(file, fresh);
    else if (action < 17) this.remove(file);
    else if (action === 17) this.mkdir(fresh);
    else if (action === 18 && dir) this.rename(dir, `卷${this.made}`);
    else if (dir && this.random(4) === 0) this.remove(dir);
  }

  private write(path: string): void {
    writeFileSync(join(this.root, path), `第${this.made}章\n`.repeat(1 + this.random(50)));
    this.files.add(path);
  }

  private mkdir(path: string): void {
    mkdirSync(join(this.root, path), { recursive: true });
    this.dirs.add(path);
  }

  private rename(from: string, to: string): void {
    renameSync(join(this.root, from), join(this.root, to));
    for (const paths of [this.files, this.dirs]) {
      for (const path of [...paths].filter((one) => one === from || one.startsWith(`${from}/`))) {
        paths.delete(path);
        paths.add(to + path.slice(from.length));
      }
    }
  }

  private remove(path: string): void {
    rmSync(join(this.root, path), { recursive: true });
    for (const paths of [this.files, this.dirs]) {
      for (const one of [...paths]) if (one === path || one.startsWith(`${path}/`)) paths.delete(one);
    }
  }
}

/** Everything that any write, rename or change of rights would alter. */
function traces(root: string): Record<string, string> {
  return Object.fromEntries(
    (readdirSync(root, { recursive: true }) as string[]).map((path) => {
      const { ino, size, mtimeMs, ctimeMs } = statSync(join(root, path));
      return [path, [ino, size, mtimeMs, ctimeMs].join()];
    }),
  );
}

test('after thousands of changes and a failing service, the catalogue equals the disk', async () => {
  await bench.start();
  desk = await Desk.open(bench);
  const { service } = bench;
  const engine = desk.renew({
    // A user who confirms at once that the files are gone
    onStatus: ({ awaitingDeleteConfirmation }) => {
      if (awaitingDeleteConfirmation) setImmediate(() => void engine.confirmPendingDeletes());
    },
  });
  const writer = new Writer(desk.root, 11);
  const steps = (count: number) => {
    for (let i = 0; i < count; i++) writer.step();
  };
  steps(200);
  await engine.start();

  const faults = [
    { kind: 'offline', times: 3 },
    { kind: 'refuse', status: 502, times: 4 },
    { kind: 'html', status: 502, times: 2 },
    { kind: 'refuse', status: 429, times: 5 },
    { kind: 'slow', ms: 40, times: 5 },
  ] as const;
  for (let round = 0; round < 60; round++) {
    steps(50);
    if (round % 5 === 0) service.fail({ ...faults[(round / 5) % faults.length]!, path: /\/index$/ });
    if (round % 20 === 10) void engine.fullScan();
    await wait(100);
  }
  const written = desk.disk();
  const untouched = traces(desk.root);

  service.heal();
  await vi.waitFor(
    () => {
      engine.retryAll();
      expect(desk.catalogue()).toEqual(written);
    },
    { timeout: 30_000, interval: 250 },
  );
  expect(await engine.manifestCheck()).toEqual({ onlyLocal: 0, onlyServer: 0, diff: 0 });
  expect(traces(desk.root)).toEqual(untouched);
}, 50_000);
