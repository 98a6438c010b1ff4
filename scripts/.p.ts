import { spawn, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { buildProviderConfig, orvikArgs } from '../core/agent/runtime-launch';
import { startScriptedModel } from '../runtime/testing/scripted-model';
export default async function () {
  let asked = 0;
  const model = await startScriptedModel(() => {
    asked = performance.now();
    return { text: 'ok' };
  });
  const entry = process.argv[4] ?? 'resources/orvik/orvik.cjs';
  const times: number[] = [];
  const bare: number[] = [];
  for (let i = 0; i < 25; i++) {
    const w = mkdtempSync('/tmp/agentrt/w-');
    mkdirSync(w + '/home');
    writeFileSync(
      w + '/p.json',
      JSON.stringify(
        buildProviderConfig({
          id: 'p',
          name: 'p',
          apiType: 'openai-chat-completions',
          baseUrl: model.baseUrl,
          apiKey: 'x',
          modelId: 'm',
        }),
      ),
    );
    const t = performance.now();
    const c = spawn(
      process.execPath,
      [
        ...(i === 0 ? ['--cpu-prof', '--cpu-prof-dir=/tmp/agentrt/prof2'] : []),
        ...orvikArgs(process.cwd() + '/' + entry, { prompt: 'x', cwd: w }),
      ],
      {
        cwd: w,
        stdio: 'ignore',
        env: {
          HOME: w + '/home',
          ORVIK_DATA_BASE_DIR: w,
          ORVIK_PERSONAL_PROVIDER_CONFIG_FILE: w + '/p.json',
          ORVIK_BUILTIN_PROVIDER_CONFIG_FILE: process.cwd() + '/resources/orvik/provider/orvik-builtin.json',
        },
      },
    );
    await new Promise((r) => c.on('close', r));
    if (i) times.push(asked - t);
    const b = performance.now();
    const d = spawn(process.execPath, ['-e', '0'], { stdio: 'ignore' });
    await new Promise((r) => d.on('close', r));
    bare.push(performance.now() - b);
  }
  const m = (v: number[]) => v.sort((a, b) => a - b)[v.length >> 1]!.toFixed(0);
  console.log(entry, 'first request', m(times), 'bare', m(bare));
  await model.close();
  process.exit(0);
}
