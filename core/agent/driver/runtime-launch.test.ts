import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { locateOrvikRuntime } from './locate';
import { buildEnv, buildProviderConfig, orvikArgs, withGatewaySession } from './runtime-launch';

test('the first whole runtime is taken, whatever its manifest is like', () => {
  const base = mkdtempSync(join(tmpdir(), 'locate-'));
  const place = (...path: string[]) => join(base, ...path);
  const put = (path: string, text = '') => {
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, text);
  };
  put(place('shell/orvik/orvik.cjs'));
  expect(locateOrvikRuntime(place('shell'), place('app'))).toBeNull();
  put(place('resources/orvik/orvik.cjs'));
  put(place('resources/orvik/provider/orvik-builtin.json'));
  const found = {
    entry: place('resources/orvik/orvik.cjs'),
    builtinConfig: place('resources/orvik/provider/orvik-builtin.json'),
  };
  expect(locateOrvikRuntime(place('shell'), place('app'))).toEqual({
    ...found,
    version: 'unknown',
    commit: '',
  });
  put(place('resources/orvik/manifest.json'), '{"orvikVersion":"1.2","commit":"abc"}');
  expect(locateOrvikRuntime(null, place('app'))).toEqual({ ...found, version: '1.2', commit: 'abc' });
  rmSync(base, { recursive: true });
});

test('a run has only the options that it was given', () => {
  const plain = ['--cwd', '/b', '--output-format', 'stream-json', '--mode', 'yolo', '--locale', 'zh-CN'];
  expect(orvikArgs('e', { prompt: '写', cwd: '/b', disallowedTools: [] })).toEqual([
    'e',
    '-p',
    '写',
    ...plain,
  ]);
  const all = orvikArgs('e', {
    prompt: '写',
    cwd: '/b',
    resumeSessionId: 's',
    disallowedTools: ['Bash', 'Write'],
  });
  expect(all.slice(-4)).toEqual(['--resume', 's', '--disallowed-tools', 'Bash,Write']);
});

test('only what the runtime needs passes into its environment, as it is spelled', () => {
  const base = {
    Path: '/bin',
    LC_ALL: 'C',
    lc_time: 'zh',
    http_proxy: 'p',
    TZ: '',
    API_TOKEN: 'secret',
    HOME: '/me',
  };
  expect(buildEnv(base, { HOME: '/home' })).toEqual({
    Path: '/bin',
    LC_ALL: 'C',
    lc_time: 'zh',
    http_proxy: 'p',
    HOME: '/home',
  });
});

test.each([
  ['https://a.cn/v1', 'https://a.cn/v1/s/n%2F1'],
  ['https://a.cn/v1//', 'https://a.cn/v1/s/n%2F1'],
  ['https://a.cn/v1/s/old/', 'https://a.cn/v1/s/n%2F1'],
])('a gateway model is tied to one session: %s', (baseUrl, bound) => {
  const model = { managed: true, label: 'x', provider: { baseUrl, apiKey: 'k' } };
  expect(withGatewaySession(model, 'n/1')).toEqual({ ...model, provider: { baseUrl: bound, apiKey: 'k' } });
  expect(withGatewaySession(model, '')).toBe(model);
  expect(withGatewaySession({ ...model, managed: false }, 'n/1').provider.baseUrl).toBe(baseUrl);
});

test('a model without capabilities of its own gets no rule, not even a partial one', () => {
  const provider = {
    id: 'p',
    name: 'P',
    baseUrl: 'u',
    apiKey: 'k',
    modelId: 'm',
    apiType: 'openai-responses',
  } as const;
  const { modelConfigRules, defaultModelSelection } = buildProviderConfig(provider).config;
  expect(modelConfigRules).toEqual({ providerModelRules: [], manualProviderModelRules: [] });
  expect(defaultModelSelection).toEqual({ providerId: 'p', modelId: 'm' });
});
