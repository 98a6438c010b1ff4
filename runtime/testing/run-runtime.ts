import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ApiType, ModelManual } from '../../common/records/provider';
import { buildProviderConfig, orvikArgs, type RunArguments } from '../../core/agent/driver/runtime-launch';
import { buildRuntime } from '../build.mjs';

/** Patience for tests: what takes minutes in use takes moments. */
const LIMITS = {
  steps: 20,
  requestRetries: 3,
  streamRecoveries: 2,
  firstRetryMs: 5,
  longestRetryMs: 20,
  stallNoticeMs: 700,
  stallTimeoutMs: 1_500,
  nearbyStallTimeoutMs: 1_500,
};

export const SMALL_MODEL: ModelManual = {
  contextWindow: 12_000,
  maxOutputTokens: 1_000,
  supportsImage: false,
  supportsVideo: false,
  supportsPdf: false,
  supportsJsonSchemaOutput: false,
  supportsNativeWebSearch: false,
  supportsMidConversationSystem: false,
  reasoningLevels: ['low', 'high'],
  reasoningLevelMap: '{"reasoning_effort": reasoningLevel}',
};

export interface BuiltRuntime {
  readonly entry: string;
  readonly builtinConfig: string;
  remove(): void;
}

/** Builds the runtime into a folder of its own, with quick retries. */
export async function buildForTest(limits: Partial<typeof LIMITS> = {}): Promise<BuiltRuntime> {
  const folder = mkdtempSync(join(tmpdir(), 'orvik-'));
  await buildRuntime(folder);
  const builtinConfig = join(folder, 'provider/orvik-builtin.json');
  const builtin = JSON.parse(readFileSync(builtinConfig, 'utf8'));
  writeFileSync(builtinConfig, JSON.stringify({ ...builtin, limits: { ...LIMITS, ...limits } }));
  return {
    entry: join(folder, 'orvik.cjs'),
    builtinConfig,
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}

export interface RuntimeRun extends Partial<RunArguments> {
  readonly baseUrl: string;
  readonly apiType?: ApiType;
  readonly modelId?: string;
  readonly manual?: ModelManual;
  readonly apiKey?: string;
  /** A home with hooks; none are run by default. */
  readonly home?: string;
  readonly env?: NodeJS.ProcessEnv;
}

interface RuntimeOutput {
  readonly code: number | null;
  // biome-ignore lint/suspicious/noExplicitAny: a test looks into whatever was reported.
  readonly records: readonly any[];
  readonly stdout: string;
  readonly stderr: string;
}

/** Runs the built runtime once by itself, as the driver would start it; `work` holds its folders. */
export async function runRuntime(
  runtime: BuiltRuntime,
  work: string,
  run: RuntimeRun,
): Promise<RuntimeOutput> {
  const { baseUrl, apiType = 'openai-chat-completions', modelId = 'test-model', manual } = run;
  const { apiKey = 'sk-test-0123456789', env = {}, home = join(work, 'home') } = run;
  const cwd = run.cwd ?? join(work, 'book');
  for (const folder of [cwd, home]) mkdirSync(folder, { recursive: true });
  const provider = { id: 'p', name: 'p', apiType, baseUrl, apiKey, modelId, manual };
  const providerFile = join(work, 'provider_config.json');
  writeFileSync(providerFile, JSON.stringify(buildProviderConfig(provider)));
  const child = spawn(process.execPath, orvikArgs(runtime.entry, { prompt: '开始', ...run, cwd }), {
    cwd,
    env: {
      PATH: process.env.PATH,
      HOME: home,
      USERPROFILE: home,
      ORVIK_DATA_BASE_DIR: join(work, 'data'),
      ORVIK_PERSONAL_PROVIDER_CONFIG_FILE: providerFile,
      ORVIK_BUILTIN_PROVIDER_CONFIG_FILE: runtime.builtinConfig,
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let stdout = '';
  let stderr = '';
  child.stdout.setEncoding('utf8').on('data', (text) => {
    stdout += text;
  });
  child.stderr.setEncoding('utf8').on('data', (text) => {
    stderr += text;
  });
  const code = await new Promise<number | null>((resolve) => child.on('close', resolve));
  const lines = stdout.split('\n').filter((line) => line !== '');
  return { code, records: lines.map((line) => JSON.parse(line)), stdout, stderr };
}
