import type { KitContext } from './kit-context';
import { SCRIPT_MARK, TEMPLATE_VERSION } from './template-mark';

export const powershellRunner = ({ pollIntervalSeconds }: KitContext): string =>
  String.raw`# 栖墨轮询 runner（Windows）。模板版本 ${TEMPLATE_VERSION}
# 计划任务执行的命令：powershell -NoProfile -ExecutionPolicy Bypass -File .\nimbra-agent.ps1
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
. (Join-Path $PSScriptRoot 'agent.env.ps1')

$utf8 = New-Object Text.UTF8Encoding $false, $true
# 较旧的系统默认不启用 TLS 1.2。
[Net.ServicePointManager]::SecurityProtocol = [Net.ServicePointManager]::SecurityProtocol -bor [Net.SecurityProtocolType]::Tls12

function Invoke-Service($Method, $Path, $Body) {
  # 请求头按 Latin-1 发送，这样写出的仍是名称的 UTF-8 字节。
  $name = [Text.Encoding]::GetEncoding(28591).GetString($utf8.GetBytes($env:NIMBRA_RUNNER_NAME))
  $request = @{
    Method = $Method
    Uri = $env:NIMBRA_API_BASE + '/api/agent/v1/' + $Path
    Headers = @{ 'Authorization' = "Bearer $env:NIMBRA_TOKEN"; 'X-Runner-Name' = $name }
    TimeoutSec = 60
    UseBasicParsing = $true
  }
  if ($Body) {
    $request.ContentType = 'application/json'
    $request.Body = $utf8.GetBytes((ConvertTo-Json $Body -Depth 5 -Compress))
  }
  $reply = Invoke-WebRequest @request
  # 没有声明编码的回复会被当成 Latin-1，所以自己解码。
  $text = $utf8.GetString($reply.RawContentStream.ToArray())
  if ($text) { ConvertFrom-Json $text }
}

# 本地文件的路径；缺失时，或经 ".." 与链接走出本地文件夹时没有。
function Find-Target($Path) {
  try {
    $root = [IO.Path]::GetFullPath($env:NIMBRA_LOCAL_ROOT).TrimEnd('\') + '\'
    $file = [IO.Path]::GetFullPath($root + $Path.Replace('/', '\'))
    if (-not $file.StartsWith($root, [StringComparison]::OrdinalIgnoreCase)) { return }
    if (-not (Test-Path -LiteralPath $file -PathType Leaf)) { return }
    for ($at = $file; $at.Length -gt $root.Length; $at = [IO.Path]::GetDirectoryName($at)) {
      if ((Get-Item -LiteralPath $at -Force).LinkType -in 'SymbolicLink', 'Junction') { return }
    }
    return $file
  } catch {
    # Windows 写不出的文件名，也就不会有这个文件。
    return
  }
}

function Get-Sha($Path) {
  (Get-FileHash -LiteralPath $Path -Algorithm SHA256).Hash.ToLowerInvariant()
}

$null = Invoke-Service POST 'runners/register' @{
  runnerName = $env:NIMBRA_RUNNER_NAME
  runnerKind = 'external'
  runnerVersion = 'ps-1'
  localRoot = $env:NIMBRA_LOCAL_ROOT
  workspaceIds = @($env:NIMBRA_WORKSPACE_ID)
  capabilities = @('edit_file')
  pollIntervalSeconds = ${pollIntervalSeconds}
  maxConcurrency = 1
}

$task = @((Invoke-Service GET 'tasks/next?max=1&wait=0').data.tasks)[0]
if (-not $task) {
  Write-Host '[nimbra-agent] 无任务'
  exit 0
}
$id = $task.id -replace '[^A-Za-z0-9_-]', ''
$own = "tasks/$id/"

$target = Find-Target $task.file.path
if (-not $target) {
  $null = Invoke-Service POST ($own + 'release') @{ reason = 'file-missing' }
  exit 0
}
$before = Get-Sha $target
if ($before -ne $task.file.sha256) {
  $null = Invoke-Service POST ($own + 'release') @{ reason = 'sha-mismatch' }
  exit 0
}

$prompt = Join-Path $PSScriptRoot "tasks\manual\$id.prompt.md"
[IO.File]::WriteAllText($prompt, $task.prompt.rendered + [Environment]::NewLine, $utf8)
if (-not $env:NIMBRA_EXEC_CMD) {
  Write-Host '[nimbra-agent] 未配置 NIMBRA_EXEC_CMD，任务已 release 等待人工/IDE 接手'
  $null = Invoke-Service POST ($own + 'release') @{ reason = 'no-executor' }
  exit 0
}

$env:NIMBRA_TASK_ID = $id
$env:NIMBRA_TARGET = $target
$global:LASTEXITCODE = 0
try {
  & $env:NIMBRA_EXEC_CMD
  $failed = $global:LASTEXITCODE -ne 0
} catch {
  Write-Host "[nimbra-agent] $_"
  $failed = $true
}
if ($failed) {
  $null = Invoke-Service POST ($own + 'fail') @{
    errorCode = 'EXEC_FAILED'
    errorMessage = 'NIMBRA_EXEC_CMD 退出非零'
    retryable = $true
  }
  Write-Host '[nimbra-agent] 执行器失败'
  exit 1
}

# 在托管电脑上，改动已经在原处，客户端会自己上报，服务会拒绝这次提交；在别处则生成一份修改提案。
# 不是 UTF-8 的文件不提交：转换会损坏它的文字。
$revision = $null
if ((Get-Sha $target) -ne $before) {
  try {
    $patch = Invoke-Service POST 'files/patch' @{
      nodeId = $task.file.nodeId
      taskId = $id
      content = [IO.File]::ReadAllText($target, $utf8)
      baseRevisionId = $task.file.currentRevisionId
    }
    if ($patch.data.revisionId) { $revision = $patch.data.revisionId }
  } catch {
    $revision = $null
  }
}

$null = Invoke-Service POST ($own + 'complete') @{
  resultKind = 'edited_file'
  summary = '已按批注处理 ' + $task.file.path
  replyBody = '由 nimbra-agent.ps1 自动写回'
  revisionId = $revision
  resultRevisionId = $revision
  annotationStatus = 'resolved'
}
Write-Host "[nimbra-agent] 任务 $($task.shortId) 已闭环"

${SCRIPT_MARK}
`;
