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
import { join } from 'node:path';
import { CodedError } from '../../common/errors';
import { lockFolder } from '../../core/disk/folder-lock';

export interface Row {
  readonly id: string;
}

type Change = [table: string, id: string, row?: Row];

/** A table whose rows are replaced whole, never changed in place. */
export class Table<T extends Row> {
  private readonly rows = new Map<string, T>();

  constructor(
    private readonly name: string,
    private readonly log: (change: Change) => void,
  ) {}

  get(id: string): T | undefined {
    return this.rows.get(id);
  }

  put(row: T): T {
    this.rows.set(row.id, row);
    this.log([this.name, row.id, row]);
    return row;
  }

  delete(id: string): boolean {
    if (!this.rows.delete(id)) return false;
    this.log([this.name, id]);
    return true;
  }

  /** All rows in the order of their first insertion. */
  all(): T[] {
    return [...this.rows.values()];
  }

  filter(test: (row: T) => boolean): T[] {
    return this.all().filter(test);
  }

  find(test: (row: T) => boolean): T | undefined {
    for (const row of this.rows.values()) if (test(row)) return row;
    return undefined;
  }

  /** Takes a row from the log, without writing it again. */
  load(id: string, row: T | undefined): void {
    if (row) this.rows.set(id, row);
    else this.rows.delete(id);
  }
}

const FILE = 'service.log';

/**
 * The service's memory: tables held in memory and an append-only log of their changes. The changes of one
 * step of the event loop go out as one line, so that a crash leaves all of them or none.
 */
export class Database {
  private readonly tables = new Map<string, Table<Row>>();
  private readonly file: string;
  private readonly unlock: () => void;
  private fd: number;
  private pending: Change[] = [];

  constructor(readonly dir: string) {
    mkdirSync(dir, { recursive: true, mode: 0o700 });
    const lock = lockFolder(dir, 'service');
    if (typeof lock !== 'function') {
      throw new CodedError('FOLDER_IN_USE', `数据文件夹正由另一个服务使用（进程 ${lock.holder}）：${dir}`);
    }
    this.unlock = lock;
    this.file = join(dir, FILE);
    if (existsSync(this.file)) this.replay(readFileSync(this.file, 'utf8'));
    this.fd = this.compact();
  }

  table<T extends Row>(name: string): Table<T> {
    let table = this.tables.get(name);
    if (!table) {
      table = new Table<Row>(name, (change) => this.record(change));
      this.tables.set(name, table);
    }
    return table as unknown as Table<T>;
  }

  get isClosed(): boolean {
    return this.fd < 0;
  }

  close(): void {
    if (this.fd < 0) return;
    this.flush();
    fsyncSync(this.fd);
    closeSync(this.fd);
    this.fd = -1;
    this.unlock();
  }

  private record(change: Change): void {
    if (this.fd < 0) throw new Error('The database is closed');
    if (this.pending.push(change) === 1) queueMicrotask(() => this.flush());
  }

  private flush(): void {
    if (this.pending.length === 0 || this.fd < 0) return;
    const line = `${JSON.stringify(this.pending)}\n`;
    this.pending = [];
    writeWhole(this.fd, line);
  }

  private replay(text: string): void {
    const lines = text.split('\n');
    const torn = lines.pop();
    for (const line of lines) {
      for (const [table, id, row] of JSON.parse(line) as Change[]) this.table(table).load(id, row);
    }
    if (torn) console.warn('[service] the last change was cut off by a crash and is dropped');
  }

  /** Writes the living rows to a new log and goes on with that one. */
  private compact(): number {
    const next = `${this.file}.next`;
    const fd = openSync(next, 'w', 0o600);
    for (const [name, table] of this.tables) {
      const rows = table.all();
      for (let at = 0; at < rows.length; at += 500) {
        const changes = rows.slice(at, at + 500).map((row): Change => [name, row.id, row]);
        writeWhole(fd, `${JSON.stringify(changes)}\n`);
      }
    }
    fsyncSync(fd);
    renameSync(next, this.file);
    return fd;
  }
}

function writeWhole(fd: number, text: string): void {
  const bytes = Buffer.from(text, 'utf8');
  for (let at = 0; at < bytes.length; ) at += writeSync(fd, bytes, at);
}
