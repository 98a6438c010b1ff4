import type { KitContext } from './kit-context';
import { SCRIPT_MARK, TEMPLATE_VERSION } from './template-mark';

export const pythonRunner = ({ pollIntervalSeconds }: KitContext): string => String.raw`#!/usr/bin/env python3
"""栖墨轮询 runner（跨平台，仅标准库）。模板版本 ${TEMPLATE_VERSION}"""
import hashlib
import json
import os
import re
import subprocess
import sys
import urllib.request
from pathlib import Path

KIT = Path(__file__).resolve().parent


def load_settings():
    """读入 agent.env；运行环境里已有的变量优先。"""
    for line in (KIT / "agent.env").read_text(encoding="utf-8").split("\n"):
        if not line.startswith("export ") or "=" not in line:
            continue
        name, value = line[len("export "):].strip().split("=", 1)
        if value[:1] == value[-1:] == "'":
            value = value[1:-1]
        else:
            if value[:1] == value[-1:] == '"':
                value = value[1:-1]
            value = re.sub(r'\\([\\"$\x60])', r"\1", value)
        os.environ.setdefault(name, value)


def setting(name, default=""):
    value = os.environ.get(name) or default
    if not value:
        sys.exit("[nimbra-agent] 缺少 " + name + "，请填写 " + str(KIT / "agent.env"))
    return value


def call(method, path, body=None):
    headers = {
        "Authorization": "Bearer " + setting("NIMBRA_TOKEN"),
        # 请求头按 Latin-1 发送，这样写出的仍是名称的 UTF-8 字节。
        "X-Runner-Name": setting("NIMBRA_RUNNER_NAME", "python-runner").encode().decode("latin-1"),
    }
    data = None
    if body is not None:
        headers["Content-Type"] = "application/json"
        data = json.dumps(body).encode()
    url = setting("NIMBRA_API_BASE").rstrip("/") + "/api/agent/v1/" + path
    request = urllib.request.Request(url, data, headers, method=method)
    with urllib.request.urlopen(request, timeout=60) as reply:
        return json.loads(reply.read() or b"{}")


def find_target(path):
    """本地文件的路径；缺失时，或经 ".." 与链接走出本地文件夹时没有。"""
    root = setting("NIMBRA_LOCAL_ROOT")
    target = os.path.join(root, *path.split("/"))
    inside = os.path.realpath(target).startswith(os.path.join(os.path.realpath(root), ""))
    return target if inside and os.path.isfile(target) else None


def sha256(path):
    return hashlib.sha256(Path(path).read_bytes()).hexdigest()


def run_agent(command, task, target):
    extra = {
        "NIMBRA_TASK_ID": task["id"],
        "NIMBRA_TARGET": target,
        "NIMBRA_TASK_JSON": json.dumps(task, ensure_ascii=False),
    }
    try:
        return subprocess.run(command, shell=True, env={**os.environ, **extra}).returncode == 0
    except OSError as error:
        print("[nimbra-agent] " + str(error))
        return False


def submit(task, target):
    """提交改动，返回新的版本号。

    在托管电脑上，改动已经在原处，客户端会自己上报，服务会拒绝这次提交；在别处则生成一份修改提案。
    不是 UTF-8 的文件不提交：转换会损坏它的文字。
    """
    try:
        reply = call("POST", "files/patch", {
            "nodeId": task["file"]["nodeId"],
            "taskId": task["id"],
            "content": Path(target).read_bytes().decode("utf-8-sig"),
            "baseRevisionId": task["file"].get("currentRevisionId"),
            "commitMessage": "agent " + task["shortId"],
        })
        return (reply.get("data") or {}).get("revisionId") or None
    except (OSError, ValueError):
        return None


def main():
    load_settings()
    call("POST", "runners/register", {
        "runnerName": setting("NIMBRA_RUNNER_NAME", "python-runner"),
        "runnerKind": "external",
        "runnerVersion": "py-1",
        "localRoot": setting("NIMBRA_LOCAL_ROOT"),
        "workspaceIds": [setting("NIMBRA_WORKSPACE_ID")],
        "capabilities": ["edit_file"],
        "pollIntervalSeconds": ${pollIntervalSeconds},
        "maxConcurrency": 1,
    })
    tasks = (call("GET", "tasks/next?max=1&wait=0").get("data") or {}).get("tasks")
    if not tasks:
        print("[nimbra-agent] 无任务")
        return
    task = tasks[0]
    task_id = re.sub(r"[^A-Za-z0-9_-]", "", task["id"])
    own = "tasks/" + task_id + "/"

    path = task["file"]["path"]
    target = find_target(path)
    if target is None:
        call("POST", own + "release", {"reason": "file-missing"})
        return
    before = sha256(target)
    if task["file"].get("sha256") and task["file"]["sha256"] != before:
        call("POST", own + "release", {"reason": "sha-mismatch"})
        return

    manual = KIT / "tasks" / "manual"
    manual.mkdir(parents=True, exist_ok=True)
    (manual / (task_id + ".prompt.md")).write_bytes(task["prompt"]["rendered"].encode())
    command = os.environ.get("NIMBRA_EXEC_CMD")
    if not command:
        print("[nimbra-agent] 未配置 NIMBRA_EXEC_CMD，任务已落盘等待人工接手")
        call("POST", own + "release", {"reason": "no-executor"})
        return
    if not run_agent(command, task, target):
        failure = {"errorCode": "EXEC_FAILED", "errorMessage": "NIMBRA_EXEC_CMD 退出非零", "retryable": True}
        call("POST", own + "fail", failure)
        sys.exit("[nimbra-agent] 执行器失败")

    call("POST", own + "complete", {
        "resultKind": "edited_file",
        "summary": "已按批注处理 " + path,
        "replyBody": "由 nimbra_agent.py 写回",
        "resultRevisionId": submit(task, target) if sha256(target) != before else None,
        "annotationStatus": "resolved",
    })
    print("[nimbra-agent] 任务 " + task["shortId"] + " 已闭环")


if __name__ == "__main__":
    # 计划任务的输出未必能显示中文，不能因此中断。
    sys.stdout.reconfigure(errors="replace")
    try:
        main()
    except OSError as error:
        sys.exit("[nimbra-agent] " + str(error))

${SCRIPT_MARK}
`;
