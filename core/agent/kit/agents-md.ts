import type { KitContext } from './kit-context';
import { MARK } from './template-mark';

/** The manual for an agent that works in the folder. */
export const agentsMd = ({
  apiBase,
  workspaceName,
  pollIntervalSeconds,
}: KitContext): string => `# 栖墨 · 给 AI Agent 的说明书

> 本文件夹由这台电脑上的栖墨客户端托管，对应空间 **${workspaceName}**。
> 服务（${apiBase}）只记录文件夹的目录，文件正文始终留在这台电脑上。用户在其他设备上写的批注，通过下面的接口送到这里。
>
> **你的任务：读批注 → 改本文件夹里的文件 → 回填处理结果。**

## 0. 前置：凭证在哪

不要向用户索要 token。它在 .nimbra/agent.env（Unix）或 .nimbra/agent.env.ps1（Windows）里，只有当前用户能读。执行任何命令之前先加载它：

~~~sh
set -a; . .nimbra/agent.env; set +a
~~~

~~~powershell
. .\\.nimbra\\agent.env.ps1
~~~

## 1. 轮询循环（每 ${pollIntervalSeconds} 秒一轮）

| 步骤 | 做什么 | 请求 |
|---|---|---|
| 1 | 注册（可以重复调用） | POST $NIMBRA_API_BASE/api/agent/v1/runners/register |
| 2 | 领取任务 | GET /api/agent/v1/tasks/next?max=1&wait=$NIMBRA_POLL_WAIT |
| 3 | 读 .data.tasks[0] | file.path、annotation.startLine、annotation.endLine、prompt.rendered |
| 4 | 改本地文件 $NIMBRA_LOCAL_ROOT/{file.path} | 不用发请求：这台电脑就是托管电脑，客户端会上报改动 |
| 5 | 或者提交修改提案 | POST /api/agent/v1/files/patch（不在托管电脑上时用；用户批准后由托管电脑写入） |
| 6 | 收尾（必须做，否则批注一直停在“处理中”） | POST /api/agent/v1/tasks/{id}/complete；出错时改为 …/fail；本地还没有这个文件时改为 …/release |

每个请求都带两个请求头：Authorization: Bearer $NIMBRA_TOKEN 和 X-Runner-Name: $NIMBRA_RUNNER_NAME。缺少 X-Runner-Name 就领不到任务。

## 2. 领任务

~~~sh
curl -fsS "$NIMBRA_API_BASE/api/agent/v1/tasks/next?max=1&wait=$NIMBRA_POLL_WAIT" \\
  -H "Authorization: Bearer $NIMBRA_TOKEN" -H "X-Runner-Name: $NIMBRA_RUNNER_NAME" | jq '.data.tasks[0]'
~~~

要用到的字段：

- file.path：相对本文件夹的路径，以 / 分隔；file.revNo、file.sha256、file.lineCount：任务对应的文件版本
- annotation.shortId：批注编号，例如 PZ-3F9A1C；annotation.body：用户真正的要求
- annotation.startLine、annotation.endLine：批注所在的行
- annotation.anchorStatus：
  - anchored：直接用行号
  - shifted：文件变过，服务已重新算出行号，仍然可靠
  - orphaned：位置已丢失，请在全文里找与 annotation.quote 意思最接近的一段
- prompt.rendered：渲染好的完整提示词
- context.beforeLines、context.targetLines、context.afterLines、context.fileOutline：批注前后的文字与文件大纲
- callbacks.*：现成的回调地址

## 3. 写回文件

动手之前重新读一遍文件。

**方式 A（本文件夹由这台电脑托管时推荐）**：直接改本地文件。只改 annotation.body 要求的那几行，保持原来的编码与换行符。客户端会上报新版本，并重新定位批注。

**方式 B**：提交修改提案。

~~~sh
curl -fsS -X POST "$NIMBRA_API_BASE/api/agent/v1/files/patch" \\
  -H "Authorization: Bearer $NIMBRA_TOKEN" -H "X-Runner-Name: $NIMBRA_RUNNER_NAME" \\
  -H "Content-Type: application/json" \\
  -d '{"nodeId":"任务的 file.nodeId","taskId":"任务的 id","edits":[{"startLine":12,"endLine":14,"replacement":"新的文字"}],"baseRevisionId":"任务的 file.currentRevisionId"}'
~~~

回复里有 proposalId、proposalShortId、awaitingApproval（true）、addedLines、removedLines 和空的 revisionId：用户在能签署审批的设备上批准之前，文件不会改变；批准之后由托管电脑写入。一次请求最多 1 MiB。

可能的失败：

- 409 REVISION_CONFLICT：有人改过文件。重新读取、重新定位行号，再试一次；第二次仍冲突，就调用 fail，retryable 填 true
- 503 HOST_OFFLINE：托管电脑不在线。release 这条任务，以后再领

## 4. 收尾

~~~sh
curl -fsS -X POST "$NIMBRA_API_BASE/api/agent/v1/tasks/{id}/complete" \\
  -H "Authorization: Bearer $NIMBRA_TOKEN" -H "X-Runner-Name: $NIMBRA_RUNNER_NAME" \\
  -H "Content-Type: application/json" \\
  -d '{"resultKind":"edited_file","summary":"收紧了第 12-14 行","replyBody":"删掉了两句重复的心理描写，其余没动，不用再看。","annotationStatus":"resolved"}'
~~~

replyBody 会作为处理结果显示在批注下面，必须是写给用户看的大白话：改了什么、为什么、要不要再看一眼。

提交提案之后也这样收尾：在托管电脑写入已批准的改动之前，服务会把批注标为等待批准，而不是已解决。

## 5. 三条铁律

1. 领到的每条任务都必须以 complete、fail 或 release 结束，否则批注会一直显示处理中，直到 10 分钟的租约到期。
2. 只改 annotation.body 要求的内容。拿不准时用 resultKind 为 suggestion 的 complete 说明想法，不改文件。
3. 绝不因为找不到位置而删除批注。

## 6. 只懂读写文件、不会发 HTTP？

可以由能发请求的一方（用户、脚本或另一个 Agent）代为收发，双方用文件交接：

1. 领到的任务原样存成 .nimbra/tasks/inbox/TK-xxx.json。
2. 你改完文件，在旁边写同名的结果文件 TK-xxx.result.json：{"taskId":"…","resultKind":"edited_file","summary":"…","replyBody":"…","annotationStatus":"resolved"}。
3. 对方据此调用 complete，再把两个文件移到 .nimbra/tasks/done/。

客户端本身不会读取这两个文件夹；没有人代为收发时，任务不会自动闭环。

## 7. 不要碰这些

.nimbra/ 与 AGENTS.md 不在目录里，其他设备看不到它们：它们是每台电脑自己的运行配置。

${MARK}
`;
