import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { ProviderDraft } from '../../../common/records/provider';
import { Bench, type TestDevice } from '../../../stand-ins/service/testing';
import { ApiClient } from '../../net/api-client';
import { Keychain } from '../../store/keychain';
import { LocalStore } from '../../store/local-store';
import { removeStore } from '../../store/testing';
import { AgentProviders } from './providers';

const plain = {
  isEncryptionAvailable: () => true,
  encryptString: (text: string) => Buffer.from(text),
  decryptString: (bytes: Buffer) => bytes.toString(),
};

let dir: string;
let store: LocalStore;
let keychain: Keychain;
let api: ApiClient;
let account: string | null;
let runtimeVersion: string | null;
let providers: AgentProviders;

const start = () =>
  new AgentProviders({
    getSetting: (key, fallback) => store.getSetting(key, fallback),
    setSetting: (key, value) => store.setSetting(key, value),
    keyGet: (key) => keychain.get(key),
    keySet: (key, value) => keychain.set(key, value),
    keyDelete: (key) => keychain.delete(key),
    api: () => api,
    accountKey: async () => account,
    appVersion: () => '2.0.0',
    runtimeVersion: () => runtimeVersion,
  });

beforeEach(async () => {
  dir = mkdtempSync(join(tmpdir(), 'providers-'));
  store = await LocalStore.open(dir);
  keychain = new Keychain(dir, plain);
  api = new ApiClient({
    loadTokens: () => keychain.tokens(),
    saveTokens: (tokens) => keychain.setTokens(tokens),
  });
  account = null;
  runtimeVersion = '1.2.3';
  providers = start();
});
afterEach(async () => {
  store.close();
  await removeStore(dir);
});

const draft = (fields: Partial<Record<keyof ProviderDraft, unknown>> = {}) =>
  ({
    name: ' 自己的 ',
    apiType: 'openai-chat-completions',
    baseUrl: ' https://models.example/v1// ',
    models: [{ id: ' big ', name: ' 大 ' }, { id: ' ' }, { id: 'org/small' }],
    ...fields,
  }) as ProviderDraft;

describe('the user’s own providers', () => {
  it('are stored in order, without their keys', async () => {
    const saved = providers.upsert(draft(), ' sk-1 ');
    expect(saved).toEqual({
      id: expect.stringMatching(/^custom-[0-9a-z]+$/),
      name: '自己的',
      apiType: 'openai-chat-completions',
      baseUrl: 'https://models.example/v1',
      models: [{ id: 'big', name: '大' }, { id: 'org/small' }],
      enabled: true,
    });
    expect(JSON.stringify(start().settings())).not.toContain('sk-1');
    expect(await start().resolve(null)).toEqual({
      ref: { providerId: saved.id, modelId: 'big' },
      label: '自己的 · 大',
      managed: false,
      provider: {
        id: saved.id,
        name: '自己的',
        apiType: 'openai-chat-completions',
        baseUrl: 'https://models.example/v1',
        apiKey: 'sk-1',
        modelId: 'big',
        manual: undefined,
      },
    });
    expect(await providers.resolve(`${saved.id}/org/small`)).toMatchObject({ label: '自己的 · org/small' });
    expect(await providers.resolve('a text that names no model')).toMatchObject({ ref: { modelId: 'big' } });
    expect(await providers.resolve(`${saved.id}/gone`)).toBeNull();
  });

  const MODELS = [{ id: 'm' }];
  it.each([
    [{ name: ' ', apiType: 'x' }, '供应商名称不能为空'],
    [{ apiType: 'telepathy', baseUrl: '' }, '不支持的请求方式：telepathy'],
    [{ baseUrl: 'models.example' }, 'Base URL 格式不正确'],
    [{ baseUrl: undefined }, 'Base URL 格式不正确'],
    [{ baseUrl: 'ftp://models.example' }, 'Base URL 只支持 http / https'],
    [{ models: [{ id: ' ' }, null] }, '至少添加一个助手'],
    [{ models: [{ id: 'm' }, { id: ' m' }] }, '助手 ID 不能重复'],
    [{ id: 'nimbra-cloud', models: MODELS }, '栖墨云端供应商由系统自动维护，不能手动修改'],
  ])('are refused with a reason: %j', (fields, message) => {
    expect(() => providers.upsert(draft(fields), 'sk-1')).toThrow(
      expect.objectContaining({ code: 'INVALID_ARGUMENT', message }),
    );
    expect(providers.settings().providers).toEqual([]);
    expect([...keychain.readBlob()]).toEqual([]);
  });

  it('keep their key until a blank one is given', async () => {
    const { id } = providers.upsert(draft(), 'sk-1');
    providers.upsert(draft({ id, name: '改名' }));
    expect(await providers.resolve(null)).toMatchObject({ provider: { name: '改名', apiKey: 'sk-1' } });
    providers.upsert(draft({ id }), ' ');
    expect(await providers.resolve(null)).toBeNull();
    expect(providers.settings().defaultModel).toEqual({ providerId: id, modelId: 'big' });
    expect(await providers.capability()).toMatchObject({ ready: false, defaultModel: null, models: [] });
    expect(await providers.views()).toMatchObject({ providers: [{ id, hasKey: false }] });
  });

  it('are not sent with their key to an address that another device has chosen', async () => {
    const { id } = providers.upsert(draft({ baseUrl: 'https://a.cn/v1' }), 'sk-1');
    const moved = draft({ id, baseUrl: 'https://b.cn/v1' });
    expect(() => providers.upsertFromElsewhere(moved)).toThrow('换了地址，请重新填写 API Key');
    providers.upsertFromElsewhere(draft({ id, baseUrl: 'https://a.cn/v2' }));
    expect(await providers.resolve(null)).toMatchObject({
      provider: { baseUrl: 'https://a.cn/v2', apiKey: 'sk-1' },
    });
    providers.upsertFromElsewhere(moved, 'sk-2');
    expect(await providers.resolve(null)).toMatchObject({
      provider: { baseUrl: 'https://b.cn/v1', apiKey: 'sk-2' },
    });
  });

  it('give the default model, and lose it with what it names', () => {
    const first = providers.upsert(draft()).id;
    expect(providers.settings().defaultModel).toBeNull();
    const second = providers.upsert(draft({ models: MODELS }), 'sk-2').id;
    const chosen = { providerId: second, modelId: 'm' };
    expect(providers.settings().defaultModel).toEqual(chosen);

    expect(() => providers.setDefault({ providerId: first, modelId: 'gone' })).toThrow('所选助手不存在');
    providers.setDefault({ providerId: first, modelId: 'org/small' });
    providers.upsert(draft({ id: first, models: MODELS }));
    expect(providers.settings().defaultModel).toBeNull();

    providers.setDefault(chosen);
    providers.upsert(draft({ id: second, models: MODELS, imageOnly: true }));
    expect(providers.settings().defaultModel).toBeNull();
    expect(() => providers.setDefault(chosen)).toThrow('所选助手不存在');
    // Only told once that it draws.
    expect(providers.upsert(draft({ id: second, models: MODELS })).imageOnly).toBe(true);

    providers.setDefault({ providerId: first, modelId: 'm' });
    providers.remove(first);
    providers.remove('nobody');
    expect(providers.settings()).toMatchObject({ defaultModel: null, providers: [{ id: second }] });
    expect(() => providers.remove('nimbra-cloud')).toThrow('栖墨云端供应商由系统自动维护，不能删除');
  });

  it('are reported to the service by name alone', async () => {
    const off = providers.upsert(draft({ enabled: false }), 'sk-1').id;
    const text = providers.upsert(draft({ models: MODELS }), 'sk-2').id;
    const image = providers.upsert(draft({ models: MODELS, imageOnly: true }), 'sk-3').id;
    providers.setAllowRemoteCommands(true);
    const model = { providerId: text, modelId: 'm', label: '自己的 · m', source: 'custom' };
    expect(await providers.capability()).toEqual({
      ready: true,
      runtime: 'orvik 1.2.3',
      appVersion: '2.0.0',
      defaultModel: model,
      models: [model, { ...model, providerId: image, source: 'custom-image' }],
      allowRemoteCommands: true,
    });
    expect(await providers.resolve({ providerId: off, modelId: 'big' })).toBeNull();
    expect(await providers.resolve({ providerId: image, modelId: 'm' })).toMatchObject({ managed: false });
    expect((await providers.views()).providers).toHaveLength(2);
    expect((await providers.views(true)).providers).toHaveLength(3);
    runtimeVersion = null;
    expect(await providers.capability()).toMatchObject({ ready: false, runtime: 'orvik unavailable' });
  });

  it('carry capabilities entered by hand when these are complete', () => {
    const manual = {
      contextWindow: 1000,
      maxOutputTokens: 100,
      supportsImage: true,
      supportsPdf: 'yes',
      reasoningLevels: [' low ', 'high', 'low', ''],
      reasoningLevelMap: ' reasoningLevel ',
    };
    const stored = (fields: object) =>
      providers.upsert(draft({ models: [{ id: 'm', manual: { ...manual, ...fields } }] })).models[0]!.manual;
    expect(stored({})).toEqual({
      contextWindow: 1000,
      maxOutputTokens: 100,
      supportsImage: true,
      supportsVideo: false,
      supportsPdf: false,
      supportsJsonSchemaOutput: false,
      supportsNativeWebSearch: false,
      supportsMidConversationSystem: false,
      reasoningLevels: ['low', 'high'],
      reasoningLevelMap: 'reasoningLevel',
    });
    const incomplete = [
      { contextWindow: 0 },
      { maxOutputTokens: '9' },
      { reasoningLevels: [' '] },
      { reasoningLevelMap: '' },
    ];
    expect(incomplete.map(stored)).toEqual([undefined, undefined, undefined, undefined]);
  });
});

it('reads a damaged registry as far as it goes', () => {
  store.setSetting('agent-providers', { providers: 'none', allowRemoteCommands: 'yes' });
  expect(providers.settings()).toEqual({ providers: [], defaultModel: null, allowRemoteCommands: false });
});

describe('the models of the service', () => {
  const bench = new Bench();
  let desk: TestDevice;

  beforeEach(async () => {
    await bench.start();
    desk = await bench.signIn('writer@example.com');
    api.apiBase = bench.service.url;
    account = desk.accountId;
    keychain.setTokens({
      accessToken: desk.token,
      refreshToken: desk.refreshToken,
      expiresAt: Date.now() + 3_600_000,
    });
  });
  afterEach(() => bench.remove());

  const cloudKey = async () => keychain.get((await providers.cloudKeyName())!);

  it('arrive with a key of this device, which lasts', async () => {
    const own = providers.upsert(draft(), 'sk-1').id;
    const first = await providers.syncCloud();
    expect(first).toEqual({ models: 4, keyIssued: true, changed: true });
    expect(await providers.syncCloud()).toEqual({ models: 4, keyIssued: false, changed: false });
    const { providers: listed, defaultModel } = await providers.views(true);
    expect(listed.map(({ id, hasKey }) => [id, hasKey])).toEqual([
      ['nimbra-cloud', true],
      ['nimbra-cloud-anthropic', true],
      ['nimbra-cloud-responses', true],
      ['nimbra-cloud-image', true],
      [own, true],
    ]);
    expect(defaultModel).toEqual({ providerId: own, modelId: 'big' });

    const model = await providers.resolve('nimbra-cloud/sample-writer');
    expect(model).toMatchObject({ managed: true, label: '栖墨云端 · 示例写手' });
    const { baseUrl, apiKey } = model!.provider;
    const reply = await fetch(`${baseUrl}/models`, { headers: { Authorization: `Bearer ${apiKey}` } });
    expect(reply.status).toBe(200);
  });

  it('get a new key when theirs was revoked, and only then', async () => {
    await providers.syncCloud();
    const before = await cloudKey();
    bench.service.fail({ kind: 'offline', method: 'GET', path: '/api/v1/agent-gateway/keys' });
    expect(await providers.syncCloud()).toMatchObject({ keyIssued: false });
    bench.service.heal();

    const [key] = (await api.gatewayKeys()).filter(({ active }) => active);
    await api.revokeGatewayKey(key!.id);
    // Two at one moment need one key.
    const both = await Promise.all([providers.syncCloud(), providers.syncCloud()]);
    expect(both.map(({ keyIssued }) => keyIssued)).toEqual([true, false]);
    expect(await cloudKey()).not.toBe(before);
    expect((await api.gatewayKeys()).filter(({ active }) => active)).toHaveLength(1);

    await providers.forgetCloudKey();
    expect(await cloudKey()).toBeNull();
    expect(await providers.resolve('nimbra-cloud/sample-writer')).toBeNull();
  });

  it('stay as they were when the service fails', async () => {
    await providers.syncCloud();
    const before = providers.settings();
    bench.service.fail({ kind: 'refuse', status: 502, path: '/api/v1/agent-gateway/models' });
    await expect(providers.syncCloud()).rejects.toMatchObject({ status: 502 });
    expect(providers.settings()).toEqual(before);
    bench.service.heal();
    await expect(providers.syncCloud()).resolves.toMatchObject({ changed: false });
  });

  /** Lets something happen between the service's answer and its arrival. */
  const whileAnswering = (happen: () => void) => {
    const answered = api.gatewayModels.bind(api);
    api.gatewayModels = async (images) => {
      const catalogue = await answered(images);
      happen();
      return catalogue;
    };
  };

  it('leave a provider alone that is saved while the service answers', async () => {
    whileAnswering(() => providers.upsert(draft({ name: '刚加的' }), 'sk-1'));
    await providers.syncCloud();
    const { providers: listed, defaultModel } = providers.settings();
    expect(listed.at(-1)).toMatchObject({ id: defaultModel?.providerId, name: '刚加的' });
  });

  it('do not reach whoever signs in while the service answers', async () => {
    whileAnswering(() => {
      account = 'somebody else';
    });
    expect(await providers.syncCloud()).toMatchObject({ changed: false });
    expect(providers.settings().providers).toEqual([]);
  });

  it('are nobody’s while no account is known', async () => {
    await providers.syncCloud();
    const keys = [...keychain.readBlob().keys()];
    account = null;
    expect(await providers.syncCloud()).toEqual({ models: 0, keyIssued: false, changed: false });
    await providers.forgetCloudKey();
    expect([...keychain.readBlob().keys()]).toEqual(keys);
    expect((await providers.views()).providers.every(({ hasKey }) => !hasKey)).toBe(true);
    expect(await providers.usableModels()).toEqual([]);
  });
});
