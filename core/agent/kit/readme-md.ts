import { join } from 'node:path';
import type { KitContext } from './kit-context';
import { cronLine, entryName } from './schedule-entry';
import { MARK } from './template-mark';

/** Notes on running a runner on a schedule. */
export const readmeMd = ({ root, workspaceId }: KitContext): string => `# 栖墨 Agent 定时器配置

云端 token 只存在 agent.env 与 agent.env.ps1（0600）里。不要把它抄进 shell 配置、代码仓库或别人看得到的文件夹。

| 平台 | 怎样让 runner 自己启动 |
|---|---|
| macOS | 在客户端安装定时器，它会生成 plist；然后执行一次 launchctl load -w ~/Library/LaunchAgents/${entryName(workspaceId, '.')}.plist |
| Linux | 执行 crontab -e，加入下面的 crontab 行 |
| Windows | 客户端的安装按钮会登记计划任务；手动登记见下面的 PowerShell 命令 |
| 常驻 | NIMBRA_LOOP=1 NIMBRA_POLL_WAIT=25 bash nimbra-agent.sh：接近实时，请求次数只有每秒轮询的 1/25 |
| Docker | 设 NIMBRA_POLL_WAIT=25，把文件夹挂载到 /data，并设 NIMBRA_LOCAL_ROOT=/data |

Linux 的 crontab 行（每分钟一次）：

~~~
${cronLine(join(root, '.nimbra/nimbra-agent.sh'), '/tmp/nimbra-agent.log')}
~~~

Windows 手动登记（在本文件夹里打开 PowerShell）：

~~~powershell
$action = New-ScheduledTaskAction -Execute powershell -Argument ('-NoProfile -ExecutionPolicy Bypass -File "{0}\\nimbra-agent.ps1"' -f $PWD)
$trigger = New-ScheduledTaskTrigger -Once -At (Get-Date) -RepetitionInterval (New-TimeSpan -Minutes 1)
Register-ScheduledTask -TaskName ${entryName(workspaceId, '-')} -Action $action -Trigger $trigger
~~~

## 执行器

NIMBRA_EXEC_CMD 是你自己的 Agent 的命令，写在 agent.env 末尾（Windows 写在 agent.env.ps1 末尾），或由启动 runner 的环境给出。命令以 0 退出表示已经改好文件，其他退出码会把任务报为失败。

它从环境变量得到任务：NIMBRA_TASK_ID（任务 id）、NIMBRA_TARGET（要改的文件）；nimbra-agent.sh 与 nimbra_agent.py 另给出 NIMBRA_TASK_JSON（整条任务）。完整的提示词在 tasks/manual/{任务 id}.prompt.md。

nimbra-agent.sh 与 nimbra_agent.py 用系统 shell 运行这条命令：

~~~sh
export NIMBRA_EXEC_CMD='cd "$NIMBRA_LOCAL_ROOT" && my-agent --prompt-file ".nimbra/tasks/manual/$NIMBRA_TASK_ID.prompt.md"'
~~~

nimbra-agent.ps1 直接运行它所指的程序或脚本，命令里不能带参数。

留空时，任务的提示词会写进 .nimbra/tasks/manual/ 并自动 release，等人或编辑器里的 Agent 接手。

怎么都不通？客户端的“连接测试”会指出卡在哪一步。

${MARK}
`;
