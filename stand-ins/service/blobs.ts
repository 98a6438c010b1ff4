/*
 * Stores byte contents in files named by their SHA-256 digest, so equal contents share one file.
 * `put` returns the digest that `get` needs, and `get` throws when no such file exists.
 */
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  writeSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { sha256Of } from './relay';

/** Contents of cloud workspaces, each stored once under its digest. */
export class Blobs {
  constructor(private readonly dir: string) {}

  put(bytes: Buffer): string {
    const sha256 = sha256Of(bytes);
    const file = this.file(sha256);
    if (existsSync(file)) return sha256;
    mkdirSync(dirname(file), { recursive: true });
    const next = `${file}.next`;
    const fd = openSync(next, 'w', 0o600);
    try {
      // One `writeSync` may write only part of the buffer. Syncing before the rename keeps a
      // half-written file from appearing under its digest.
      for (let at = 0; at < bytes.length; ) at += writeSync(fd, bytes, at);
      fsyncSync(fd);
    } finally {
      closeSync(fd);
    }
    renameSync(next, file);
    return sha256;
  }

  get(sha256: string): Buffer {
    return readFileSync(this.file(sha256));
  }

  private file(sha256: string): string {
    return join(this.dir, sha256.slice(0, 2), sha256);
  }
}
