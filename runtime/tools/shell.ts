import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { promisify } from 'node:util';
import { z } from 'zod';
import { decodeText } from '../../core/disk/text-file';
import { tool } from './tool';

const DEFAULT_TIMEOUT_MS = 120_000;
const MAX_TIMEOUT_MS = 600_000;
const KEPT_BYTES = 30_000;
/** A program that was left running in the background may hold the pipes for ever. */
const PIPES_MS = 500;

/** Models write for a Unix shell unless they are told. */
const isWindows = process.platform === 'win32';
const SYNTAX = isWindows ? '（用 Windows 命令提示符的写法，一次一行，多条命令用 && 连接）' : '';

/** What a command may know: neither how this runtime was started nor where its fence stands. */
const commandEnv = (env: NodeJS.ProcessEnv) =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !/^(?:ORVIK_|NIMBRA_|ELECTRON_)/i.test(name)));

export const Bash = tool({
  kind: 'commands',
  description: `在工作文件夹里执行一条命令${SYNTAX}，返回它的输出和退出码。读写书稿请用文件工具，不要用命令。`,
  input: z.object({
    command: z.string().min(1),
    timeout: z.number().int().min(1).max(MAX_TIMEOUT_MS).optional().describe('最多执行多少毫秒'),
  }),
  async run({ command, timeout = DEFAULT_TIMEOUT_MS }, { cwd, env }) {
    // The shell of Windows would go to the system's folder instead.
    if (cwd.startsWith('\\\\')) throw new Error('工作文件夹在网络路径上，命令不能在那里执行，请用文件工具');
    // Its shell would run the first line and call that a success.
    if (isWindows && /[\r\n]/.test(command.trim())) throw new Error('一次一行，多条命令用 && 连接');
    // In the runtime's own process group, so that stopping the turn ends the command as well.
    const child = spawn(command, {
      cwd,
      env: commandEnv(env),
      shell: existsSync('/bin/bash') ? '/bin/bash' : true,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    const output = new Ends();
    child.stdout.on('data', (piece: Buffer) => output.add(piece));
    child.stderr.on('data', (piece: Buffer) => output.add(piece));
    const { code, timedOut } = await ended(child, timeout);
    const text = output.text().trimEnd() || '（没有输出）';
    if (timedOut) throw new Error(`${text}\n（超过 ${timeout} 毫秒，已终止）`);
    if (code !== 0) throw new Error(`${text}\n（退出码 ${code ?? '未知'}）`);
    return text;
  },
});

function ended(child: ChildProcess, timeout: number) {
  return new Promise<{ code: number | null; timedOut: boolean }>((resolve, reject) => {
    let timedOut = false;
    let pipes: NodeJS.Timeout | undefined;
    const timer = setTimeout(() => {
      timedOut = true;
      void killWithChildren(child);
    }, timeout);
    const end = (code: number | null) => {
      clearTimeout(timer);
      clearTimeout(pipes);
      child.stdout?.destroy();
      child.stderr?.destroy();
      resolve({ code, timedOut });
    };
    child.on('error', reject);
    child.on('close', end);
    child.on('exit', (code) => {
      pipes = setTimeout(() => end(code), PIPES_MS);
    });
  });
}

/** Ends a command and what it started, and leaves the rest of the process group alone: the runtime is in it. */
async function killWithChildren(child: ChildProcess): Promise<void> {
  const { pid } = child;
  if (pid === undefined) return;
  if (isWindows) {
    execFile('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true }, () => child.kill());
    return;
  }
  const { stdout } = await promisify(execFile)('ps', ['-A', '-o', 'pid=,ppid=']).catch(() => ({
    stdout: '',
  }));
  const pairs = stdout.split('\n').map((line) => line.trim().split(/\s+/).map(Number));
  const family = [pid];
  for (const parent of family) {
    family.push(...pairs.filter(([, ppid]) => ppid === parent).map(([id]) => id!));
  }
  for (const one of family) {
    try {
      process.kill(one, 'SIGKILL');
    } catch {
      // Gone already.
    }
  }
}

/** The beginning and the end of an output of any length. */
class Ends {
  private head = Buffer.alloc(0);
  private tail = Buffer.alloc(0);
  private dropped = 0;

  add(piece: Buffer): void {
    const room = KEPT_BYTES / 2 - this.head.length;
    this.head = Buffer.concat([this.head, piece.subarray(0, Math.max(0, room))]);
    this.tail = Buffer.concat([this.tail, piece.subarray(Math.max(0, room))]);
    const over = this.tail.length - KEPT_BYTES / 2;
    if (over > 0) {
      this.tail = this.tail.subarray(over);
      this.dropped += over;
    }
  }

  text(): string {
    if (this.dropped === 0) return decode(Buffer.concat([this.head, this.tail]));
    return `${decode(this.head)}\n……（略去 ${this.dropped} 字节）……\n${decode(this.tail)}`;
  }
}

/** Commands of a Chinese Windows write GBK. Where a long output was cut, one line may hold half a character. */
export function decode(bytes: Buffer): string {
  try {
    return decodeText(bytes).text;
  } catch {
    return bytes.toString('latin1').split('\n').map(decodeLine).join('\n');
  }
}

function decodeLine(line: string): string {
  const bytes = Buffer.from(line, 'latin1');
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}
