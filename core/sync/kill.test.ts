import { type ChildProcess, spawn } from 'node:child_process';
import { copyFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Bench } from '../../stand-ins/service/testing';
import type { HostArguments } from './killed-host';
import { Desk, RandomWriter } from './testing';

const KILLS = 15;

const bench = new Bench();
let desk: Desk;
let script: string;

beforeAll(async () => {
  await bench.start();
  desk = await Desk.open(bench);
  script = join(desk.dir, 'host.cjs');
  await build({
    entryPoints: [join(__dirname, 'killed-host.ts')],
    outfile: script,
    bundle: true,
    platform: 'node',
  });
  const engine = dirname(createRequire(__filename).resolve('sql.js'));
  copyFileSync(join(engine, 'sql-wasm.wasm'), join(desk.dir, 'sql-wasm.wasm'));
});

afterAll(async () => {
  await desk.close();
  await bench.remove();
});

/** Runs the host in a process of its own, up to the moment when it watches the folder. */
async function startHost(check: boolean): Promise<ChildProcess> {
  const { workspaceId, localPath, bindingEpoch } = desk.binding;
  const args: HostArguments = {
    storeDir: join(desk.dir, 'store'),
    localPath,
    workspaceId,
    bindingEpoch,
    apiBase: bench.service.url,
    accessToken: desk.device.token,
    check,
  };
  const child = spawn(process.execPath, [script, JSON.stringify(args)], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  await new Promise((resolve) => child.stdout!.once('data', resolve));
  return child;
}

async function kill(child: ChildProcess): Promise<void> {
  const ended = new Promise((resolve) => child.once('close', resolve));
  child.kill('SIGKILL');
  await ended;
}

test('a host that is killed again and again ends with a catalogue equal to the disk', async () => {
  const writer = new RandomWriter(desk.root, 5);
  for (let round = 0; round < KILLS; round++) {
    const child = await startHost(false);
    for (let left = Math.random() * 12; left > 0; left--) {
      for (let i = 0; i < 10; i++) writer.step();
      await wait(50);
    }
    expect(child.exitCode).toBeNull();
    await kill(child);
    for (let i = 0; i < 10; i++) writer.step();
  }

  const last = await startHost(true);
  await vi.waitFor(
    () => {
      const { files, folders } = parted(desk.catalogue());
      const disk = parted(desk.disk());
      expect(files).toEqual(disk.files);
      // The check never removes a folder from the catalogue.
      expect(folders).toEqual(expect.arrayContaining(disk.folders));
    },
    { timeout: 60_000, interval: 200 },
  );
  await kill(last);
}, 300_000);

function parted(catalogue: Record<string, string | null>) {
  const entries = Object.entries(catalogue);
  return {
    files: Object.fromEntries(entries.filter(([, digest]) => digest !== 'dir')),
    folders: entries.filter(([, digest]) => digest === 'dir').map(([path]) => path),
  };
}
