import { resolve } from 'node:path';

export interface CommandLine {
  readonly prompt: string;
  /** Absolute paths, in the order given. */
  readonly attachments: readonly string[];
  readonly cwd: string;
  /** "plan" only looks and thinks; "yolo" works without asking. */
  readonly mode: 'yolo' | 'plan';
  readonly resume: string | null;
  readonly disallowed: ReadonlySet<string>;
}

/** Every option takes the next argument as its value, whatever it begins with: a prompt may well start with a dash. */
export function parseCommandLine(args: readonly string[]): CommandLine {
  const given = new Map<string, string[]>();
  for (let at = 0; at < args.length; at += 2) {
    const [name, value] = [args[at]!, args[at + 1]];
    if (!OPTIONS.includes(name)) throw new Error(`unknown option: ${name}`);
    if (value === undefined) throw new Error(`${name} needs a value`);
    given.set(name, [...(given.get(name) ?? []), value]);
  }
  const last = (name: string) => given.get(name)?.at(-1);
  const prompt = last('-p');
  if (prompt === undefined) throw new Error('-p is missing: there is nothing to do');
  const format = last('--output-format') ?? 'stream-json';
  if (format !== 'stream-json') throw new Error(`unknown output format: ${format}`);
  const mode = last('--mode') ?? 'yolo';
  if (mode !== 'yolo' && mode !== 'plan') throw new Error(`unknown mode: ${mode}`);
  const cwd = resolve(last('--cwd') ?? '.');
  return {
    prompt,
    attachments: (given.get('--attach') ?? []).map((path) => resolve(cwd, path)),
    cwd,
    mode,
    resume: last('--resume') ?? null,
    disallowed: new Set((last('--disallowed-tools') ?? '').split(',').filter((name) => name !== '')),
  };
}

const OPTIONS: readonly string[] = [
  '-p',
  '--attach',
  '--cwd',
  '--output-format',
  '--mode',
  '--locale',
  '--resume',
  '--disallowed-tools',
];
