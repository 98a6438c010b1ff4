import { closeSync, fsyncSync, mkdtempSync, openSync, rmSync, statSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { LocalStore } from '../../core/store/local-store';
import type { Figure } from './figure';

const MEGABYTE = 1024 * 1024;
const IMAGE_BYTES = 10 * MEGABYTE;
const ROUNDS = 15;

const median = (values: number[]): number => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** Time for the write-back, and the longest time for which it let nothing else run. */
async function writeBack(store: LocalStore): Promise<{ whole: number; held: number }> {
  const start = performance.now();
  let last = start;
  let held = 0;
  let done = false;
  const saving = store.db.save().then(() => {
    done = true;
  });
  while (!done) {
    held = Math.max(held, performance.now() - last);
    last = performance.now();
    await new Promise(setImmediate);
  }
  await saving;
  return { whole: performance.now() - start, held: Math.max(held, performance.now() - last) };
}

function writePlainFile(path: string, bytes: Buffer): number {
  const start = performance.now();
  const file = openSync(path, 'w');
  writeSync(file, bytes);
  fsyncSync(file);
  closeSync(file);
  return performance.now() - start;
}

export default async function store(): Promise<Figure[]> {
  const dir = mkdtempSync(join(tmpdir(), 'vellicor-bench-'));
  try {
    const local = await LocalStore.open(dir);
    const page = '雨是后半夜才停的。'.repeat(1000);
    for (let bytes = 0; bytes < IMAGE_BYTES; bytes += Buffer.byteLength(page)) {
      local.addAgentChatMessage('chat', 'assistant', page);
    }
    local.flushNow();
    const size = statSync(join(dir, 'nimbra-index.sqlite3')).size;
    const backs: { whole: number; held: number }[] = [];
    const plain: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      backs.push(await writeBack(local));
      plain.push(writePlainFile(join(dir, 'plain'), Buffer.alloc(size, round)));
    }
    const whole = median(backs.map((back) => back.whole));
    const held = Math.max(...backs.map((back) => back.held));
    const file = median(plain);
    const against = `a file of ${(size / MEGABYTE).toFixed(0)} MB written and flushed in ${file.toFixed(1)} ms`;
    return [
      {
        name: 'writing the store back against writing a file of its size',
        ratio: whole / file,
        aim: 'under 5',
        measured: `${whole.toFixed(1)} ms; ${against}`,
      },
      {
        name: 'longest time that the write-back holds the event loop, against 50 ms',
        ratio: held / 50,
        aim: 'under 1',
        measured: `${held.toFixed(1)} ms; ${against}`,
      },
    ];
  } finally {
    rmSync(dir, { recursive: true });
  }
}
