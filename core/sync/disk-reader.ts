import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import { realPathSync } from '../disk/real-path';

export interface DiskListing {
  /** Files and folders in the order of their names, links followed. */
  readonly entries: readonly DiskEntry[];
  /** Names that are there but could not be examined. */
  readonly unreadable: readonly string[];
}

export interface DiskEntry {
  readonly name: string;
  readonly isDir: boolean;
  /** Bytes; 0 for a folder. */
  readonly size: number;
  /** Whole milliseconds. */
  readonly mtimeMs: number;
  /** Where it really lies, when it is reached through a link. */
  readonly realPath?: string;
}

interface Questions {
  /** What a folder holds. */
  readonly list: { readonly arg: string; readonly result: DiskListing };
  /** The SHA-256 of each file in lower-case hexadecimal; null for one that cannot be read now. */
  readonly hash: { readonly arg: readonly string[]; readonly result: readonly (string | null)[] };
}

type Answer = { readonly value: unknown } | { readonly failure: { code?: string; message: string } };

/**
 * Lists folders and hashes files in a thread of its own: thousands of small files cost the core's event loop more in
 * callbacks than in reading, and the windows would feel it.
 */
export class DiskReader {
  private readonly worker = new Worker(`(${answerQuestions})(${realPathSync})`, { eval: true });
  private queue: Promise<unknown> = Promise.resolve();

  ask<Name extends keyof Questions>(
    name: Name,
    arg: Questions[Name]['arg'],
  ): Promise<Questions[Name]['result']> {
    const answer = this.queue.then(() => this.send(name, arg)) as Promise<Questions[Name]['result']>;
    this.queue = answer.catch(() => {});
    return answer;
  }

  async close(): Promise<void> {
    await this.worker.terminate();
  }

  private send(name: string, arg: unknown): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const settle = (end: () => void) => () => {
        // Only ours: the thread's own listeners keep the answers coming.
        for (const event of ['message', 'error', 'exit']) this.worker.removeAllListeners(event);
        end();
      };
      this.worker.once('message', (answer: Answer) =>
        settle(() => {
          if ('value' in answer) resolve(answer.value);
          else reject(Object.assign(new Error(answer.failure.message), { code: answer.failure.code }));
        })(),
      );
      this.worker.once('error', (error) => settle(() => reject(error))());
      this.worker.once(
        'exit',
        settle(() => reject(new Error('读取文件夹的线程已结束'))),
      );
      this.worker.postMessage({ name, arg });
    });
  }
}

/** Runs in the thread, which gets its text alone: it may use nothing of this module but what it is given. */
function answerQuestions(realPath: (path: string) => string): void {
  const fs = process.getBuiltinModule('node:fs');
  const path = process.getBuiltinModule('node:path');
  const crypto = process.getBuiltinModule('node:crypto');
  const { parentPort } = process.getBuiltinModule('node:worker_threads');
  const buffer = Buffer.allocUnsafe(1 << 20);

  const answers: { [name: string]: (arg: never) => unknown } = {
    list(dir: string) {
      const entries: object[] = [];
      const unreadable: string[] = [];
      const found = fs.readdirSync(dir, { withFileTypes: true });
      found.sort((a, b) => (a.name < b.name ? -1 : 1));
      for (const entry of found) {
        try {
          const full = path.join(dir, entry.name);
          const stats = fs.statSync(full);
          const isDir = stats.isDirectory();
          if (!isDir && !stats.isFile()) continue;
          entries.push({
            name: entry.name,
            isDir,
            size: isDir ? 0 : stats.size,
            mtimeMs: Math.floor(stats.mtimeMs),
            ...(entry.isSymbolicLink() ? { realPath: realPath(full) } : {}),
          });
        } catch (error) {
          const { code } = error as NodeJS.ErrnoException;
          // Gone since it was listed, or a link that leads nowhere.
          if (code !== 'ENOENT' && code !== 'ELOOP') unreadable.push(entry.name);
        }
      }
      return { entries, unreadable };
    },
    hash: (files: readonly string[]) => files.map(digestOf),
  };

  function digestOf(file: string): string | null {
    let handle: number | null = null;
    try {
      handle = fs.openSync(file, 'r');
      const digest = crypto.createHash('sha256');
      for (let read = -1; read !== 0; ) {
        read = fs.readSync(handle, buffer, 0, buffer.length, null);
        digest.update(buffer.subarray(0, read));
      }
      return digest.digest('hex');
    } catch {
      return null;
    } finally {
      if (handle !== null) fs.closeSync(handle);
    }
  }

  parentPort?.on('message', ({ name, arg }: { name: string; arg: never }) => {
    try {
      parentPort.postMessage({ value: answers[name]?.(arg) });
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      parentPort.postMessage({ failure: { code, message } });
    }
  });
}

/** The lower-case hexadecimal SHA-256 of a file's bytes, read piece by piece whatever its size. */
export async function sha256File(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const digest = createHash('sha256');
    const buffer = Buffer.allocUnsafe(1 << 18);
    for (;;) {
      const { bytesRead } = await handle.read(buffer, 0, buffer.length, null);
      if (bytesRead === 0) return digest.digest('hex');
      digest.update(buffer.subarray(0, bytesRead));
    }
  } finally {
    await handle.close();
  }
}
