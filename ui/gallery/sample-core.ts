import type { AgentProvidersView } from '../../common/records/provider';

const pricing = {
  billedInPointsPerMTok: 2,
  billedOutPointsPerMTok: 8,
  billedCacheReadPointsPerMTok: 0.125,
  billedCacheWritePointsPerMTok: 2.5,
  billedCacheWrite1hPointsPerMTok: 4,
};
const NAMES = ['云雀', '云雀·长文', '白鹭', '白鹭·极速', '青鸾', '青鸾·审稿', '子规', '鸿鹄'];

const providers: AgentProvidersView = {
  providers: [
    {
      id: 'nimbra-cloud',
      name: '栖墨云端',
      apiType: 'openai-chat-completions',
      baseUrl: 'https://gateway.invalid',
      enabled: true,
      hasKey: true,
      managed: 'nimbra',
      models: NAMES.map((name, at) => ({
        id: `cloud-${at}`,
        name,
        description: '文笔细，长篇里人物不走样。',
        pricing: at < 6 ? pricing : null,
      })),
    },
    {
      id: 'custom-1',
      name: '自己的服务',
      apiType: 'openai-chat-completions',
      baseUrl: 'http://127.0.0.1:8000',
      enabled: true,
      hasKey: true,
      models: [{ id: 'local-32b' }],
    },
  ],
  defaultModel: { providerId: 'nimbra-cloud', modelId: 'cloud-0' },
  allowRemoteCommands: false,
};

async function answer(channel: string): Promise<unknown> {
  if (channel === 'local-agent:providers') return providers;
  // Long enough to see the window wait.
  await new Promise((done) => setTimeout(done, 1500));
  return null;
}

/** Stands in for the core: the gallery shows widgets, it does no work. */
Object.assign(globalThis, {
  nimbra: {
    invoke: answer,
    on: () => () => {},
  },
});
