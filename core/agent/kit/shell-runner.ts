import type { KitContext } from './kit-context';
import { SCRIPT_MARK, TEMPLATE_VERSION } from './template-mark';

export const shellRunner = ({ pollIntervalSeconds }: KitContext): string => `#!/usr/bin/env bash
# 栖墨轮询 runner（macOS/Linux）。由客户端生成，模板版本见文件末尾。
# 用法：直接执行一次（cron/launchd 模式），或 NIMBRA_LOOP=1 常驻。
set -euo pipefail

kit="$(CDPATH='' cd -- "$(dirname -- "$0")" && pwd)"

# 运行环境里已有的变量优先于 agent.env。
given="$(export -p)"
set -a
. "$kit/agent.env"
set +a
eval "$given"
: 'nimbra-template-version: ${TEMPLATE_VERSION}'

# cron 与 launchd 给的 PATH 很短，找不到自己安装的 jq。
export PATH="$PATH:/usr/local/bin:/opt/homebrew/bin"

log() {
  echo "[nimbra-agent $(date -u +%Y-%m-%dT%H:%M:%SZ)] $1"
}

# 请求头从文件描述符读入，token 不会出现在进程列表里。
request() {
  curl -fsS --max-time 60 "$@" \\
    -H @<(echo "Authorization: Bearer $NIMBRA_TOKEN"; echo "X-Runner-Name: $NIMBRA_RUNNER_NAME")
}

# 请求体从标准输入读入。
post() {
  request -X POST -H 'Content-Type: application/json' --data-binary @- "$NIMBRA_API_BASE/api/agent/v1/$1"
}

next_round() {
  [ "\${NIMBRA_LOOP:-}" = 1 ] || exit 0
  sleep "\${NIMBRA_POLL_INTERVAL:-60}"
}

field() {
  jq -r "$1 // empty" <<<"$task"
}

sha() {
  shasum -a 256 <"$target" | cut -c 1-64
}

# 经 ".." 或链接走出本地文件夹的路径按缺失处理。
is_present() {
  [ -f "$target" ] && [ ! -L "$target" ] || return 1
  local root folder
  root="$(cd -- "$NIMBRA_LOCAL_ROOT" && pwd -P)" || return 1
  folder="$(cd -- "$(dirname -- "$target")" && pwd -P)" || return 1
  [[ "$folder/" == "\${root%/}/"* ]]
}

release() {
  jq -nc --arg reason "$1" '{reason: $reason}' | post "tasks/$id/release" >/dev/null
  exit 0
}

while :; do
  if ! jq -nc --arg name "$NIMBRA_RUNNER_NAME" --arg root "$NIMBRA_LOCAL_ROOT" --arg space "$NIMBRA_WORKSPACE_ID" '{
    runnerName: $name, runnerKind: "external", runnerVersion: "shell-1", localRoot: $root, workspaceIds: [$space],
    capabilities: ["edit_file"], pollIntervalSeconds: ${pollIntervalSeconds}, maxConcurrency: 1
  }' | post runners/register >/dev/null; then
    log '注册失败，退出（token 可能已撤销）'
    exit 1
  fi

  task="$(request "$NIMBRA_API_BASE/api/agent/v1/tasks/next?max=1&wait=\${NIMBRA_POLL_WAIT:-0}" |
    jq -c '.data.tasks[0] // empty')"
  if [ -z "$task" ]; then
    log '无任务'
    next_round
    continue
  fi

  id="$(field .id | tr -cd 'A-Za-z0-9_-')"
  target="$NIMBRA_LOCAL_ROOT/$(field .file.path)"
  if ! is_present; then
    log '本地文件未到位，release'
    release file-missing
  fi
  before="$(sha)"
  if [ "$before" != "$(field .file.sha256)" ]; then
    log '本地 sha 与任务不符，release（下轮自愈）'
    release sha-mismatch
  fi

  prompt="$kit/tasks/manual/$id.prompt.md"
  jq -r '.prompt.rendered' <<<"$task" >"$prompt"
  if [ -z "\${NIMBRA_EXEC_CMD:-}" ]; then
    log "未配置 NIMBRA_EXEC_CMD：提示词已落盘 $prompt"
    release no-executor
  fi
  if ! NIMBRA_TASK_ID="$id" NIMBRA_TARGET="$target" NIMBRA_TASK_JSON="$task" sh -c "$NIMBRA_EXEC_CMD"; then
    log '执行器失败'
    jq -nc '{errorCode: "EXEC_FAILED", errorMessage: "NIMBRA_EXEC_CMD 退出非零", retryable: true}' |
      post "tasks/$id/fail" >/dev/null
    exit 1
  fi

  # 在托管电脑上，改动已经在原处，客户端会自己上报，服务会拒绝这次提交；在别处则生成一份修改提案。
  # 不是 UTF-8 的文件不提交：转换会损坏它的文字。
  revision=''
  if [ "$(sha)" != "$before" ] && patch="$(jq -Rsc --arg id "$id" --argjson file "$(field .file)" '
    if contains("\\uFFFD") then error("not UTF-8") else
      {nodeId: $file.nodeId, taskId: $id, baseRevisionId: $file.currentRevisionId, content: ltrimstr("\\uFEFF")}
    end' <"$target" 2>/dev/null)"; then
    revision="$(post files/patch <<<"$patch" 2>/dev/null | jq -r '.data.revisionId // empty')" || revision=''
  fi

  jq -c --arg revision "$revision" '
    def within($limit): if utf8bytelength > $limit then .[:-1] | within($limit) else . end;
    {
      resultKind: "edited_file",
      summary: ("已按批注处理 " + .file.path),
      replyBody: ((.prompt.rendered // "")[:40] | within(40) | split("\\"") | join("")),
      resultRevisionId: (if $revision == "" then null else $revision end),
      annotationStatus: "resolved"
    }' <<<"$task" | post "tasks/$id/complete" >/dev/null
  log "任务 $id 已闭环"
  next_round
done

${SCRIPT_MARK}
`;
