import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { Bench } from '../../stand-ins/service/testing';
import { Desk, RandomWriter } from './testing';

const bench = new Bench();
let desk: Desk;

afterEach(async () => {
  await desk.close();
  await bench.remove();
});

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
  const writer = new RandomWriter(desk.root, 11);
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
    if (round % 20 === 10) void engine.fullScan().catch(() => {}); // A file that vanishes under it ends it.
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
    { timeout: 240_000, interval: 250 },
  );
  expect(await engine.manifestCheck()).toEqual({ onlyLocal: 0, onlyServer: 0, diff: 0 });
  expect(traces(desk.root)).toEqual(untouched);
}, 300_000);
