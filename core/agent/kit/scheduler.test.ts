import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import iconv from 'iconv-lite';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { installScheduler } from './scheduler';

let dir: string;
let root: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'timer-'));
  root = join(dir, `A & B 100% it's “逆”`);
  mkdirSync(root);
  // Only these tests' own tools answer to the names of the system's.
  vi.stubEnv('PATH', `${dir}:/usr/bin:/bin`);
  vi.stubEnv('HOME', join(dir, 'home & <dir>'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(dir, { recursive: true });
});

const install = (platform: string, pollIntervalSeconds = 60) =>
  installScheduler(
    {
      store: { getBinding: (id) => (id === '1f2e3d4c-5b6a' ? { localPath: root } : null) },
      api: { apiBase: 'https://example.com' },
      bridge: { getToken: () => 'vbt_bridge' },
    },
    { workspaceId: '1f2e3d4c-5b6a', platform, runnerName: 'r', token: 'nba_1', pollIntervalSeconds },
  );

const tool = (name: string, script: string | Buffer) => {
  writeFileSync(join(dir, name), Buffer.concat([Buffer.from('#!/bin/sh\n'), Buffer.from(script)]), {
    mode: 0o755,
  });
};
const sh = (command: string) => execFileSync('sh', ['-c', command], { encoding: 'utf8' });

it('writes nothing for a workspace without a folder, and stops at a runner that was edited', async () => {
  root = '';
  expect(await install('cron')).toMatchObject({
    ok: false,
    message: '该空间尚未绑定本地文件夹，先完成绑定再安装定时器。',
  });
  root = join(dir, 'book');
  await install('cron');
  // Another interval is no edit, though it stands in the runners.
  expect(await install('cron', 30)).toMatchObject({ ok: true });
  appendFileSync(join(root, '.nimbra/nimbra-agent.ps1'), '# 我的改动');
  const { ok, scriptPaths, message } = await install('macos');
  expect([ok, scriptPaths.includes('.nimbra/nimbra-agent.sh')]).toEqual([false, true]);
  expect(message).toBe('轮询脚本被你改过（.nimbra/ 有手工修改），安装已中止以避免覆盖。');
  expect(existsSync(process.env.HOME!)).toBe(false);
});

describe.skipIf(process.platform === 'win32')('the entry', () => {
  it('of Windows runs the script every minute', async () => {
    tool('schtasks', `printf '%s\\n' "$@" > '${dir}/asked'`);
    const { message, applyCommand } = await install('windows');
    const script = join(root, '.nimbra/nimbra-agent.ps1');
    expect(readFileSync(join(dir, 'asked'), 'utf8').split('\n')).toEqual([
      ...['/Create', '/TN', 'NimbraAgent-1f2e3d4c', '/SC', 'MINUTE', '/MO', '1', '/TR'],
      `powershell -NoProfile -ExecutionPolicy Bypass -File "${script}"`,
      ...['/F', ''],
    ]);
    expect(message).toMatch(/控制长轮询）。 已注册到系统计划任务。$/);
    expect(applyCommand).toContain(
      `/TR "powershell -NoProfile -ExecutionPolicy Bypass -File \\"${dir}/A ^& B`,
    );
  });

  it('of Windows is left to the writer when the tool refuses, with its words', async () => {
    tool(
      'schtasks',
      Buffer.concat([
        Buffer.from('echo "'),
        iconv.encode('错误: 拒绝访问。', 'gbk'),
        Buffer.from('" >&2; exit 1'),
      ]),
    );
    const { ok, message, applyCommand } = await install('windows');
    expect(ok).toBe(true);
    expect(message).toContain(
      `自动注册未成功（schtasks 失败：错误: 拒绝访问。），请手动执行：${applyCommand}`,
    );
    rmSync(join(dir, 'schtasks'));
    expect((await install('windows')).message).toContain('schtasks 失败：spawn schtasks ENOENT');
  });

  it.each([
    [30, 60],
    [120, 120],
  ])('of macOS, for an interval of %i s, is a property list with %i', async (seconds, interval) => {
    const { scheduleFile, applyCommand } = await install('macos', seconds);
    const read = 'import json,plistlib,sys; print(json.dumps(plistlib.load(open(sys.argv[1], "rb"))))';
    expect(JSON.parse(execFileSync('python3', ['-c', read, scheduleFile!], { encoding: 'utf8' }))).toEqual({
      Label: 'NimbraAgent.1f2e3d4c',
      ProgramArguments: ['/bin/bash', join(root, '.nimbra/nimbra-agent.sh')],
      StartInterval: interval,
      RunAtLoad: false,
      StandardOutPath: '/tmp/NimbraAgent.1f2e3d4c.log',
      StandardErrorPath: '/tmp/NimbraAgent.1f2e3d4c.log',
    });
    tool('launchctl', 'printf %s "$3"');
    expect(sh(applyCommand!)).toBe(scheduleFile);
  });

  it('of cron replaces the earlier one and leaves the others', async () => {
    tool(
      'crontab',
      `case "$1" in -l) cat '${dir}/tab';; *) cat > '${dir}/new'; mv '${dir}/new' '${dir}/tab';; esac`,
    );
    sh((await install('linux')).applyCommand!);
    appendFileSync(join(dir, 'tab'), '0 3 * * * backup\n');
    sh((await install('linux')).applyCommand!);
    const lines = readFileSync(join(dir, 'tab'), 'utf8').split('\n');
    expect(lines).toEqual(['0 3 * * * backup', expect.stringMatching(/^\* \* \* \* \* \/bin\/bash /), '']);
    // Cron takes a bare percent sign for the end of the command, and the backslash before others away.
    expect(lines[1]).not.toMatch(/[^\\]%/);
    const [command, log] = lines[1]!
      .replaceAll('\\%', '%')
      .slice('* * * * * /bin/bash '.length)
      .split(' >> ');
    expect(sh(`cat ${command}`)).toBe(readFileSync(join(root, '.nimbra/nimbra-agent.sh'), 'utf8'));
    expect(log).toBe('/tmp/NimbraAgent-1f2e3d4c.log 2>&1');
  });
});
