import { execFile } from 'node:child_process';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { GUARD_SCRIPT, STEER_SCRIPT } from './hooks/programs';
import { SCRIPT_HOST_SWITCH } from './runtime-launch';

/** How long the runtime waits for a hook, and the driver for the guard's answer to its probe. */
const HOOK_TIMEOUT_MS = 15_000;

interface HomeOptions {
  readonly homeDir: string;
  /** The executable that runs scripts. */
  readonly scriptHost: string;
  /** Whether that executable runs a script only with its switch variable set. */
  readonly needsSwitch: boolean;
}

export type GuardEnv = Readonly<
  Record<'NIMBRA_GUARD_NODE' | 'NIMBRA_GUARD_SCRIPT' | 'NIMBRA_STEER_SCRIPT', string>
>;

interface HookCommand {
  readonly command: string;
  readonly args: readonly string[];
}

/**
 * Writes the runtime's own home with the hooks that fence a run in, and proves that the guard blocks. Fails when it
 * does not: without it an agent could write anywhere.
 */
export async function prepareHome(options: HomeOptions): Promise<GuardEnv> {
  const { homeDir, scriptHost } = options;
  const folder = join(homeDir, '.orvik');
  const guardScript = join(folder, 'nimbra-guard.cjs');
  const steerScript = join(folder, 'nimbra-steer.cjs');
  await mkdir(join(folder, 'cli'), { recursive: true });
  await writeFile(guardScript, GUARD_SCRIPT);
  await writeFile(steerScript, STEER_SCRIPT);

  const hookFor = async (name: string, script: string, variable: keyof GuardEnv): Promise<HookCommand> =>
    options.needsSwitch ? launcher(join(folder, name), variable) : { command: scriptHost, args: [script] };
  const guard = await hookFor('nimbra-guard', guardScript, 'NIMBRA_GUARD_SCRIPT');
  const steer = await hookFor('nimbra-steer', steerScript, 'NIMBRA_STEER_SCRIPT');

  const env: GuardEnv = {
    NIMBRA_GUARD_NODE: scriptHost,
    NIMBRA_GUARD_SCRIPT: guardScript,
    NIMBRA_STEER_SCRIPT: steerScript,
  };
  const hooks = [guard, steer].map((hook) => ({ type: 'process', ...hook }));
  const config = {
    hooks: { enabled: true, timeoutMs: HOOK_TIMEOUT_MS, events: { PreToolUse: [{ hooks }] } },
  };
  await writeFile(join(folder, 'cli', 'config.json'), JSON.stringify(config, null, 2));

  const code = await probe(guard, env, homeDir);
  if (code !== 2) throw new Error(`沙箱钩子自检失败（退出码 ${code}），为安全起见不运行助手`);
  return env;
}

/** Hooks get an environment without the switch variable, so a script of the system's shell sets it for them. */
async function launcher(path: string, variable: keyof GuardEnv): Promise<HookCommand> {
  if (process.platform === 'win32') {
    const lines = [
      '@echo off',
      `set ${SCRIPT_HOST_SWITCH}=1`,
      `"%NIMBRA_GUARD_NODE%" "%${variable}%"`,
      'exit /b %ERRORLEVEL%',
    ];
    await writeFile(`${path}.cmd`, lines.map((line) => `${line}\r\n`).join(''), 'ascii');
    const shell = join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'cmd.exe');
    // The shell takes "&", "^" and brackets in a user's name for its own signs. Hooks run in the home, so that the path
    // from there will do; on a network, where the shell can't stand, the whole one must.
    const script = path.startsWith('\\\\') ? path : join('.orvik', basename(path));
    return { command: shell, args: ['/d', '/c', `${script}.cmd`] };
  }
  const text = `#!/bin/sh\n${SCRIPT_HOST_SWITCH}=1 exec "$NIMBRA_GUARD_NODE" "$${variable}"\n`;
  await writeFile(`${path}.sh`, text, 'ascii');
  await chmod(`${path}.sh`, 0o755);
  return { command: '/bin/sh', args: [`${path}.sh`] };
}

/** The guard's exit code for a write outside its root; null when it did not start or did not answer in time. */
function probe(guard: HookCommand, guardEnv: GuardEnv, homeDir: string): Promise<number | null> {
  const env: NodeJS.ProcessEnv = { ...process.env, ...guardEnv, NIMBRA_GUARD_ROOT: homeDir };
  delete env[SCRIPT_HOST_SWITCH];
  const write = {
    tool_name: 'Write',
    tool_input: { file_path: join(dirname(homeDir), 'nimbra-guard-probe') },
  };
  return new Promise((resolve) => {
    const options = { cwd: homeDir, env, timeout: HOOK_TIMEOUT_MS, windowsHide: true };
    const child = execFile(guard.command, guard.args, options, (error) => {
      resolve(error ? (typeof error.code === 'number' ? error.code : null) : 0);
    });
    child.stdin?.on('error', () => {});
    child.stdin?.end(JSON.stringify(write));
  });
}
