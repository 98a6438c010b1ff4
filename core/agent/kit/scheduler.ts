import { execFile } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { messageOf } from '../../../common/errors';
import { shellArgument, xmlText } from '../../../common/quoting';
import type { SchedulerRequest, SchedulerResult } from '../../../common/records/task';
import { decodeText } from '../../disk/text-file';
import { writeAgentTemplates } from './kit';
import { cronLine, entryName } from './schedule-entry';

/** What the installation needs of the central object. */
interface SchedulerHost {
  readonly store: { getBinding(workspaceId: string): { readonly localPath: string } | null };
  readonly api: { readonly apiBase: string };
  readonly bridge: { getToken(): string };
}

const SHELL_RUNNER = '.nimbra/nimbra-agent.sh';
const POWERSHELL_RUNNER = '.nimbra/nimbra-agent.ps1';

const refusal = (message: string, scriptPaths: readonly string[] = []): SchedulerResult => ({
  ok: false,
  scriptPaths,
  scheduleFile: null,
  applyCommand: null,
  message,
});

/** Writes the kit and makes the system start its runner every minute, or says by which command the writer does. */
export async function installScheduler(
  { store, api, bridge }: SchedulerHost,
  request: SchedulerRequest,
): Promise<SchedulerResult> {
  const { workspaceId, platform } = request;
  const root = store.getBinding(workspaceId)?.localPath;
  if (!root) return refusal('该空间尚未绑定本地文件夹，先完成绑定再安装定时器。');

  const seconds = Number(request.pollIntervalSeconds);
  const pollIntervalSeconds = seconds > 0 && Number.isFinite(seconds) ? seconds : 60;
  const { written, preserved } = await writeAgentTemplates({
    root,
    apiBase: api.apiBase,
    workspaceId,
    workspaceName: workspaceId,
    runnerName: request.runnerName || 'nimbra-runner',
    token: request.token || '',
    bridgeToken: bridge.getToken(),
    pollIntervalSeconds,
  });
  if (preserved.includes(SHELL_RUNNER) || preserved.includes(POWERSHELL_RUNNER)) {
    return refusal('轮询脚本被你改过（.nimbra/ 有手工修改），安装已中止以避免覆盖。', written);
  }

  if (platform === 'windows') return registerWindowsTask(workspaceId, join(root, POWERSHELL_RUNNER));
  const script = join(root, SHELL_RUNNER);
  if (platform === 'macos') return writeLaunchAgent(workspaceId, script, pollIntervalSeconds);
  return cronCommand(workspaceId, script);
}

async function registerWindowsTask(workspaceId: string, script: string): Promise<SchedulerResult> {
  const name = entryName(workspaceId, '-');
  const run = (file: string) => `powershell -NoProfile -ExecutionPolicy Bypass -File ${file}`;
  const schedule = ['/Create', '/TN', name, '/SC', 'MINUTE', '/MO', '1', '/TR'];
  // The command prompt takes the escaped quotes for the ends of a quotation, so the path lies outside of it there.
  const typed = run(`\\"${script.replace(/[&^]/g, '^$&')}\\"`);
  const applyCommand = `schtasks ${schedule.join(' ')} "${typed}" /F`;

  const failure = await runTool('schtasks', [...schedule, run(`"${script}"`), '/F']);
  const outcome =
    failure === null
      ? '已注册到系统计划任务。'
      : `自动注册未成功（schtasks 失败：${failure}），请手动执行：${applyCommand}`;
  return {
    ok: true,
    scriptPaths: [script],
    scheduleFile: null,
    applyCommand,
    message: `已写入 ${script}。计划任务 ${name} 每 1 分钟拉取一次（脚本内受 NIMBRA_POLL_WAIT 控制长轮询）。 ${outcome}`,
  };
}

/** Null when the tool succeeded, else what it said. */
async function runTool(tool: string, args: readonly string[]): Promise<string | null> {
  try {
    await promisify(execFile)(tool, args, { windowsHide: true, timeout: 30_000, encoding: 'buffer' });
    return null;
  } catch (error) {
    const { stderr } = error as { stderr?: Buffer };
    return (stderr && said(stderr)) || messageOf(error);
  }
}

/** Tools of Windows write in the system's code page. */
function said(output: Buffer): string {
  try {
    return decodeText(output).text.trim();
  } catch {
    return output.toString('latin1').trim();
  }
}

function writeLaunchAgent(workspaceId: string, script: string, pollSeconds: number): SchedulerResult {
  const label = entryName(workspaceId, '.');
  const folder = join(homedir(), 'Library/LaunchAgents');
  const scheduleFile = join(folder, `${label}.plist`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(scheduleFile, launchAgent(label, script, Math.max(60, Math.round(pollSeconds))));
  const applyCommand = `launchctl load -w ${shellArgument(scheduleFile)}`;
  return {
    ok: true,
    scriptPaths: [script],
    scheduleFile,
    applyCommand,
    message: `plist 已生成。执行一次：${applyCommand}`,
  };
}

const launchAgent = (label: string, script: string, seconds: number): string =>
  `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>${xmlText(label)}</string>
  <key>ProgramArguments</key>
  <array>
    <string>/bin/bash</string>
    <string>${xmlText(script)}</string>
  </array>
  <key>StartInterval</key>
  <integer>${seconds}</integer>
  <key>RunAtLoad</key>
  <false/>
  <key>StandardOutPath</key>
  <string>/tmp/${xmlText(label)}.log</string>
  <key>StandardErrorPath</key>
  <string>/tmp/${xmlText(label)}.log</string>
</dict>
</plist>
`;

function cronCommand(workspaceId: string, script: string): SchedulerResult {
  const name = entryName(workspaceId, '-');
  const line = cronLine(script, `/tmp/${name}.log`);
  const kept = `crontab -l 2>/dev/null | grep -vF ${name}`;
  return {
    ok: true,
    scriptPaths: [script],
    scheduleFile: null,
    applyCommand: `{ ${kept}; printf '%s\\n' ${shellArgument(line)}; } | crontab -`,
    message: 'crontab 安装命令已生成（每分钟触发，脚本内长轮询），在终端执行即可。',
  };
}
