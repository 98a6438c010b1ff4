import { appendFileSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { Bench } from '../../stand-ins/service/testing';
import { Desk, digestsOf } from './testing';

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

test('after thousands of changes and a failing service, the catalogue equals the disk', async () => {
  await bench.start();
  desk = await Desk.open(bench);
  const writer = new Writer(desk.root, 11);
  for (let i = 0; i < 200; i++) writer.step();
  await desk.engine.start();

  const faults = [
    { kind: 'offline', times: 3 },
    { kind: 'refuse', status: 502, times: 4 },
    { kind: 'html', status: 502, times: 2 },
    { kind: 'refuse', status: 429, times: 5 },
    { kind: 'slow', ms: 40, times: 5 },
  ] as const;
  for (let round = 0; round < 60; round++) {
    for (let i = 0; i < 50; i++) writer.step();
    if (round % 5 === 0) bench.service.fail({ ...faults[(round / 5) % faults.length]!, path: /\/index$/ });
    if (round % 20 === 10) void desk.engine.fullScan();
    await wait(100);
  }
  const written = digestsOf(desk.root);

  bench.service.heal();
  await vi.waitFor(
    () => {
      desk.engine.retryAll();
      if (desk.engine.awaitingDeleteConfirmation) void desk.engine.confirmPendingDeletes();
      expect(desk.catalogue()).toEqual(written);
    },
    { timeout: 40_000, interval: 500 },
  );
  expect(digestsOf(desk.root)).toEqual(written);
}, 60_000);
