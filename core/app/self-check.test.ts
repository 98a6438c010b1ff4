import { appendFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { buildRuntime } from '../../runtime/build.mjs';
import { runSmokeTest } from './self-check';

const shell = vi.hoisted(() => ({ appPath: '', userData: '' }));
vi.mock('electron', () => ({
  app: {
    getAppPath: () => shell.appPath,
    getVersion: () => '1.2.3',
    setPath: (_: string, path: string) => {
      shell.userData = path;
    },
  },
}));

const orvik = () => join(shell.appPath, 'resources/orvik');
beforeAll(async () => {
  shell.appPath = mkdtempSync(join(tmpdir(), 'self-check-'));
  await buildRuntime(orvik());
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterAll(() => rmSync(shell.appPath, { recursive: true, force: true }));

async function report(...more: string[]) {
  const out = join(shell.appPath, 'report.json');
  const code = await runSmokeTest(['--smoke-test', `--smoke-out=${out}`, ...more]);
  const { steps, ...rest } = JSON.parse(readFileSync(out, 'utf8'));
  expect(Object.keys(rest)).toEqual(['ok', 'version', 'platform', 'arch']);
  // Each line: a step's name with what went wrong.
  const told = steps.map(({ name, ok, detail }: { name: string; ok: boolean; detail?: string }) =>
    ok ? name : `${name}: ${/^(?:Error: )?(.*)/.exec(detail ?? '')?.[1]}`,
  );
  return { code, told };
}

test('a sound installation passes, with a run that writes and one that is fenced in', async () => {
  expect(await report()).toEqual({ code: 0, told: ['sqlite', 'orvik-runtime-integrity', 'orvik-agent-run'] });
  expect(existsSync(join(shell.userData, '..'))).toBe(false);
});

test('each fault shows in its own step, and the others are still told', async () => {
  appendFileSync(join(orvik(), 'provider/orvik-builtin.json'), '\n');
  expect(await report()).toEqual({
    code: 1,
    told: ['sqlite', 'orvik-runtime-integrity: provider/orvik-builtin.json sha256 不符', 'orvik-agent-run'],
  });
  rmSync(orvik(), { recursive: true });
  expect(await report()).toEqual({
    code: 1,
    told: [
      'sqlite',
      'orvik-runtime-integrity: 找不到 resources/orvik/orvik.cjs',
      'orvik-agent-run: 运行时缺失',
    ],
  });
});
