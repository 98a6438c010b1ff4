import { spawn, spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { AgentTask } from '../../../common/records/task';
import { Bench } from '../../../stand-ins/service/testing';
import { HostDesk } from '../../host/testing';
import { AgentBridge } from '../bridge';
import { writeAgentTemplates } from './kit';

const PATH = '正文/第1章 “雨” $HOME.md';
const OLD = '雨停了。\r\n天亮了。\r\n\r\n';
const NEW = '雨又下了。\r\n天亮了。\r\n\r\n';
/** What the writer's own agent does in these tests. */
const REWRITE = 'cat "$NIMBRA_LOCAL_ROOT/new" > "$NIMBRA_TARGET"';
/** Everything that a shell, a script or a header could stumble over; a folder of Windows takes less. */
const ODD_FOLDER = `逆“袭” it's $HOME \`id\` ${process.platform === 'win32' ? '' : '"卷一" \\ '}100%`;

let bench: Bench;
let desk: HostDesk;
let key: { id: string; token: string };
/** A copy of the book on a computer that does not host it. */
let away: string;

beforeAll(async () => {
  bench = new Bench();
  await bench.start();
  desk = await HostDesk.open(bench);
});
beforeEach(async () => {
  key = (await desk.phone.call('POST', '/api/v1/agent-tokens', { name: '脚本' })).data;
  away = join(mkdtempSync(join(tmpdir(), 'kit-')), ODD_FOLDER);
});
afterEach(async () => {
  for (const { id } of (await tasks()).filter(({ status }) => status === 'queued')) {
    await desk.phone.call('POST', `/api/v1/agent-tasks/${id}/cancel`);
  }
  rmSync(dirname(away), { recursive: true });
  await desk.reset();
});
afterAll(async () => {
  await desk.close();
  await bench.remove();
});

/** The latest first. */
const tasks = async (): Promise<AgentTask[]> => (await desk.phone.call('GET', '/api/v1/agent-tasks')).data;

/** The writer asks for a change on the phone. */
async function annotate(path = PATH): Promise<{ status(): Promise<string> }> {
  const fileId = await desk.publish(path, OLD);
  const note = { fileId, startLine: 1, endLine: 1, body: '改', assignToAgent: true, executor: 'client' };
  const { id } = (await desk.phone.call('POST', '/api/v1/annotations', note)).data.annotation;
  return { status: async () => (await desk.phone.call('GET', `/api/v1/annotations/${id}`)).data.status };
}

async function layKit(root: string, bridgeToken = ''): Promise<void> {
  mkdirSync(root, { recursive: true });
  writeFileSync(join(root, 'new'), NEW);
  await writeAgentTemplates({
    root,
    apiBase: bench.service.url,
    workspaceId: desk.ws.workspaceId,
    workspaceName: '长篇',
    runnerName: '书房 "runner"',
    token: key.token,
    bridgeToken,
    pollIntervalSeconds: 60,
  });
}

async function layCopy(text = OLD): Promise<void> {
  await layKit(away);
  mkdirSync(join(away, '正文'));
  writeFileSync(join(away, PATH), text);
}

const RUNNERS = {
  shell: { program: 'bash', script: 'nimbra-agent.sh', needs: ['curl', 'jq', 'shasum'] },
  Python: { program: 'python3', script: 'nimbra_agent.py', needs: [] },
};
type Runner = keyof typeof RUNNERS;

const canRun = (runner: Runner): boolean => {
  const { program, needs } = RUNNERS[runner];
  return [program, ...needs].every((tool) => spawnSync(tool, ['--version']).status === 0);
};

async function run(runner: Runner, root: string, command = '', env = {}) {
  const { program, script } = RUNNERS[runner];
  // The system's timers start a runner somewhere, with hardly any environment.
  const child = spawn(program, [join(root, '.nimbra', script)], {
    env: { PATH: process.env.PATH, HOME: tmpdir(), NIMBRA_EXEC_CMD: command, ...env },
    cwd: tmpdir(),
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (part) => {
      output += part;
    });
  }
  const status = await new Promise((resolve) => child.on('close', resolve));
  return { status, output };
}

describe.each((['shell', 'Python'] as const).filter(canRun))('the %s runner', (runner) => {
  test('closes the annotation once the file was changed in its place', async () => {
    const note = await annotate();
    await layKit(desk.ws.root);
    expect(await run(runner, desk.ws.root, REWRITE)).toMatchObject({
      status: 0,
      output: expect.stringContaining('已闭环'),
    });
    expect(desk.read(PATH)).toBe(NEW);
    expect(await note.status()).toBe('resolved');
    expect(desk.deps.store.listHostProposals()).toEqual([]);
  });

  test('proposes a change that was made elsewhere, with its line endings', async () => {
    const note = await annotate();
    await layCopy();
    await run(runner, away, REWRITE);
    const [proposal] = desk.deps.store.listHostProposals();
    expect(readFileSync(proposal!.payload_path, 'utf8')).toBe(NEW);
    expect(await note.status()).toBe('waiting_user');
  });

  test('never sends a text that is not UTF-8', async () => {
    await annotate();
    await layCopy();
    writeFileSync(join(away, 'new'), Buffer.from([0xd3, 0xea, 0xcd, 0xa3]));
    expect((await run(runner, away, REWRITE)).status).toBe(0);
    expect(desk.deps.store.listHostProposals()).toEqual([]);
  });

  test('reports a failing agent as failed', async () => {
    await annotate();
    await layCopy();
    expect((await run(runner, away, 'exit 3')).status).toBe(1);
    expect((await tasks())[0]).toMatchObject({ status: 'queued', attempts: 1, errorCode: 'EXEC_FAILED' });
  });

  test.each<[string, () => Promise<void>, string]>([
    ['is not there yet', () => layKit(away), REWRITE],
    [
      'lies behind a link that leads out of the folder',
      async () => {
        await layKit(away);
        symlinkSync(join(desk.ws.root, '正文'), join(away, '正文'));
      },
      REWRITE,
    ],
    ['is another version', () => layCopy('别的'), REWRITE],
    ['has no agent to change it', () => layCopy(), ''],
  ])('gives a task back whose file %s', async (_, prepare, command) => {
    await annotate();
    await prepare();
    // A resident runner would not end by itself.
    expect((await run(runner, away, command, { NIMBRA_LOOP: '1' })).status).toBe(0);
    const [task] = await tasks();
    expect(task).toMatchObject({ status: 'queued', attempts: 0 });
    expect(desk.read(PATH)).toBe(OLD);
    const prompt = join(away, `.nimbra/tasks/manual/${task!.id}.prompt.md`);
    expect(existsSync(prompt) && readFileSync(prompt, 'utf8').includes(PATH)).toBe(command === '');
  });

  test('ends when there is nothing to do, and with an error once its token was revoked', async () => {
    await layKit(away);
    expect(await run(runner, away)).toMatchObject({ status: 0, output: expect.stringContaining('无任务') });
    await desk.phone.call('DELETE', `/api/v1/agent-tokens/${key.id}`);
    expect((await run(runner, away)).status).toBe(1);
  });
});

describe.skipIf(!canRun('shell'))('only the shell runner', () => {
  test('goes on while it is resident, with the settings of its start', async () => {
    await layKit(desk.ws.root);
    for (const path of ['1.md', '2.md']) await annotate(path);
    // The interval in agent.env would outlast this test.
    const resident = { NIMBRA_LOOP: '1', NIMBRA_POLL_INTERVAL: '0' };
    const once = `cd "$NIMBRA_LOCAL_ROOT" && mkdir once && ${REWRITE}`;
    expect((await run('shell', desk.ws.root, once, resident)).status).toBe(1);
    expect((await tasks()).slice(0, 2).map(({ status }) => status)).toEqual(['queued', 'succeeded']);
  });

  test('cuts its reply between characters', async () => {
    await annotate();
    await layCopy();
    await run('shell', away, REWRITE);
    const { items } = (await desk.phone.call('GET', '/api/v1/me/annotations')).data;
    const { replies } = (await desk.phone.call('GET', `/api/v1/annotations/${items[0].id}`)).data;
    // 38 bytes; the next character would take three more.
    expect(replies[0].body).toBe('请按批注修改文件「正文/第1');
  });
});

test('an agent that knows only the kit works through the bridge', async () => {
  const { api } = desk.desk;
  const bridge = new AgentBridge({
    userDataDir: desk.desk.dir,
    version: '1.0',
    port: 0,
    authenticated: () => true,
    workspaces: () => [],
    tasksNext: (max, wait) => api.agentTasksNext(max, wait),
    completeTask: (id, body) => api.agentTaskComplete(id, body),
    patchFile: (body) => api.agentPatchFile(body),
  });
  await bridge.start();
  const note = await annotate();
  await layKit(desk.ws.root, bridge.getToken());
  const { bridgeToken } = JSON.parse(desk.read('.nimbra/config.json')!);
  const ask = async (path: string, body?: object) => {
    const response = await fetch(`${bridge.status().url}/bridge/v1/tasks/${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { Authorization: `Bearer ${bridgeToken}` },
      body: body && JSON.stringify(body),
    });
    return (await response.json()) as { data: { tasks: { id: string; file: { path: string } }[] } };
  };
  const [task] = (await ask('next?max=1')).data.tasks;
  desk.write(task!.file.path, NEW);
  await ask(`${task!.id}/complete`, { resultKind: 'edited_file', annotationStatus: 'resolved' });
  expect(await note.status()).toBe('resolved');
  await bridge.stop();
});
