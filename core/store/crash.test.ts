import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { Sqlite } from './sqlite';

const KILLS = 200;
const LANES = 4;

let home: string;
let script: string;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'vellicor-'));
  script = join(home, 'writer.cjs');
  // Bundled like the core, with the engine's binary beside it.
  await build({
    entryPoints: [join(__dirname, 'crash-writer.ts')],
    outfile: script,
    bundle: true,
    platform: 'node',
  });
  const engine = dirname(createRequire(__filename).resolve('sql.js'));
  copyFileSync(join(engine, 'sql-wasm.wasm'), join(home, 'sql-wasm.wasm'));
});
afterAll(() => rmSync(home, { recursive: true }));

const WRITTEN = ['一', '二', 'store'] as const;
type Rounds = Record<(typeof WRITTEN)[number], number>;

/** Runs the writer from a round on, kills it at some moment after each has had its round, and notes the last ones. */
async function runAndKill(dir: string, first: number, reported: Rounds): Promise<void> {
  const child = spawn(process.execPath, [script, dir, String(first)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  const begun = new Promise<void>((resolve) => {
    child.stdout.on('data', (chunk) => {
      output += chunk;
      if (WRITTEN.every((what) => output.includes(what))) resolve();
    });
  });
  const ended = new Promise((resolve) => child.once('close', resolve));
  await Promise.race([begun, ended]);
  await wait(Math.random() * 60);
  expect(child.exitCode).toBeNull();
  child.kill('SIGKILL');
  await ended;
  for (const [, what, round] of output.matchAll(/^(\S+) (\d+)$/gm))
    reported[what as keyof Rounds] = Number(round);
}

function roundOfChapter(file: string): number {
  const [digest, ...rest] = readFileSync(file, 'utf8').split('\n');
  expect(createHash('sha256').update(rest.join('\n')).digest('hex')).toBe(digest);
  return Number(rest[0]);
}

async function roundOfStore(dir: string): Promise<number> {
  const db = await Sqlite.open(dir);
  expect(db.all('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }]);
  const values = db.all<{ value: string }>("SELECT value FROM settings WHERE key IN ('before', 'after')");
  expect(values[0]).toEqual(values[1]);
  return Number(values[0]?.value);
}

it(`loses nothing in ${KILLS} crashes`, { timeout: 300_000 }, async () => {
  const lane = async (number: number) => {
    const dir = join(home, String(number));
    const reported: Rounds = { 一: 0, 二: 0, store: 0 };
    for (let kill = 0; kill < KILLS / LANES; kill++) {
      await runAndKill(dir, Math.max(...Object.values(reported)) + 1, reported);
      for (const name of ['一', '二'] as const) {
        if (reported[name] > 0)
          expect(roundOfChapter(join(dir, '正文', `${name}.md`))).toBeGreaterThanOrEqual(reported[name]);
      }
      if (reported.store > 0) expect(await roundOfStore(dir)).toBeGreaterThanOrEqual(reported.store);
    }
    return reported;
  };
  const rounds = await Promise.all(Array.from({ length: LANES }, (_, number) => lane(number)));
  const last = rounds.flatMap((reported) => Object.values(reported));
  expect(Math.min(...last)).toBeGreaterThanOrEqual(KILLS / LANES);
});
