import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { locateOrvikRuntime } from '../../core/agent/driver/locate';
import { type AgentRunOptions, OrvikRuntime } from '../../core/agent/driver/runtime';
import { startScriptedModel } from '../../runtime/testing/scripted-model';
import type { Figure } from './figure';

const ROUNDS = 15;
const EVENTS = 10_000;

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
const gc = globalThis.gc ?? (() => {});

export default async function (): Promise<Figure[]> {
  const info = locateOrvikRuntime(null, process.cwd());
  if (!info) throw new Error('The agent runtime is not built: run npm run build.');
  const work = mkdtempSync(join(tmpdir(), 'bench-agent-'));
  mkdirSync(join(work, 'book'));
  const driverOf = (entry: string) =>
    new OrvikRuntime({ info: { ...info, entry }, runsDir: join(work, 'runs'), homeDir: join(work, 'home') });
  const optionsOf = (baseUrl: string): AgentRunOptions => ({
    prompt: '写',
    cwd: join(work, 'book'),
    dataDir: join(work, 'data'),
    sandbox: { root: join(work, 'book') },
    provider: {
      id: 'p',
      name: 'p',
      apiType: 'openai-chat-completions',
      baseUrl,
      apiKey: 'none',
      modelId: 'm',
    },
  });
  try {
    return [await firstRequest(driverOf(info.entry), optionsOf), await memory(driverOf, optionsOf(''), work)];
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}

/** What a writer waits for before the model even knows of the question. */
async function firstRequest(
  driver: OrvikRuntime,
  optionsOf: (baseUrl: string) => AgentRunOptions,
): Promise<Figure> {
  let asked = 0;
  const model = await startScriptedModel(() => {
    asked = performance.now();
    return { text: '好' };
  });
  await driver.ensureHome();
  const runs: number[] = [];
  const starts: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const begun = performance.now();
    const { ok, error } = await driver.run(optionsOf(model.baseUrl)).result;
    if (!ok) throw new Error(error);
    runs.push(asked - begun);
    starts.push(await bareStart());
  }
  await model.close();
  const [run, start] = [median(runs), median(starts)];
  return {
    name: 'agent: from the start of a turn to the first model request, against a bare start of the script host',
    ratio: run / start,
    aim: 'below 4',
    measured: `${run.toFixed(0)} ms against ${start.toFixed(0)} ms`,
  };
}

function bareStart(): Promise<number> {
  const begun = performance.now();
  return new Promise((resolve, reject) => {
    spawn(process.execPath, ['-e', '0'], { stdio: 'ignore' })
      .on('error', reject)
      .on('close', () => resolve(performance.now() - begun));
  });
}

/** Whether the driver keeps more of a long turn than its text. */
async function memory(
  driverOf: (entry: string) => OrvikRuntime,
  options: AgentRunOptions,
  work: string,
): Promise<Figure> {
  const entry = join(work, 'talker.cjs');
  writeFileSync(
    entry,
    `const say = (record) => process.stdout.write(JSON.stringify(record) + '\\n');
    for (let at = 0; at < ${EVENTS}; at++) {
      say({ type: 'model.streaming', payload: { kind: 'text_delta', delta: '雨下了一夜，天亮才停。'.repeat(10) } });
    }
    say({ type: 'result' });`,
  );
  const driver = driverOf(entry);
  await driver.ensureHome();
  gc();
  const before = process.memoryUsage().heapUsed;
  let events = 0;
  let most = 0;
  let output = 0;
  const onEvent: AgentRunOptions['onEvent'] = (event) => {
    output += JSON.stringify(event).length;
    if (++events % 1000 > 0) return;
    gc();
    most = Math.max(most, process.memoryUsage().heapUsed - before);
  };
  const { ok, error } = await driver.run({ ...options, onEvent }).result;
  if (!ok || events !== EVENTS) throw new Error(error ?? `${events} events`);
  const mb = (bytes: number) => `${(bytes / 1e6).toFixed(1)} MB`;
  return {
    name: `agent: memory over a turn of ${EVENTS} events, against the size of those events`,
    // Two bytes for each character of Chinese text.
    ratio: most / (output * 2),
    aim: 'below 1.5',
    measured: `${mb(most)} against ${mb(output * 2)}`,
  };
}
