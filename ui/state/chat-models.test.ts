import { expect, test } from 'vitest';
import type { AgentProviderView } from '../../common/records/provider';
import {
  assistantCachePrice,
  assistantPrice,
  filterChatModels,
  groupChatModels,
  sampleCost,
  toChatModels,
} from './chat-models';

const provider = (id: string, more: Partial<AgentProviderView> = {}): AgentProviderView => ({
  id,
  name: `供应商 ${id}`,
  apiType: 'openai-chat-completions',
  baseUrl: 'http://127.0.0.1',
  enabled: true,
  hasKey: true,
  models: [{ id: `${id}-1`, name: '推理模型' }, { id: `${id}-2` }],
  ...more,
});

test('offers the models of enabled providers with a key, grouped in their order', () => {
  const models = toChatModels([
    provider('a', { managed: 'nimbra' }),
    provider('off', { enabled: false }),
    provider('keyless', { hasKey: false }),
    provider('b'),
  ]);
  expect(models.map(({ label }) => label)).toEqual([
    '供应商 a · 推理模型',
    '供应商 a · a-2',
    '供应商 b · 推理模型',
    '供应商 b · b-2',
  ]);
  expect(
    groupChatModels(models).map(({ providerId, managed, items }) => [providerId, managed, items.length]),
  ).toEqual([
    ['a', true, 2],
    ['b', false, 2],
  ]);
});

test('finds a model by what the user reads as well as by its own name', () => {
  const models = toChatModels([provider('a')]);
  const found = (query: string) => filterChatModels(models, query).map(({ ref }) => ref.modelId);
  expect(found(' 助手 ')).toEqual(['a-1']);
  expect(found('模型')).toEqual(['a-1']);
  expect(found('A-2')).toEqual(['a-2']);
  expect(found('  ')).toEqual(['a-1', 'a-2']);
  expect(found('没有')).toEqual([]);
});

test('writes prices with at least two decimals and says who sets them when there are none', () => {
  const pricing = {
    billedInPointsPerMTok: 2,
    billedOutPointsPerMTok: 1234.5,
    billedCacheReadPointsPerMTok: 0.125,
  };
  expect(assistantPrice(pricing, true)).toBe('输入 2.00 · 输出 1,234.50 积分/百万 token');
  expect(assistantCachePrice(pricing)).toBe('缓存读取 0.125 · 写入 — · 1 小时写入 — 积分/百万 token');
  expect(assistantPrice(null, true)).toBe('积分单价暂未提供');
  expect(assistantPrice(undefined, false)).toBe('自建助手由供应商定价');
  expect(sampleCost({ billedInPointsPerMTok: 2, billedOutPointsPerMTok: 8 })).toContain('≈ 0.01 积分');
  expect(sampleCost({ billedInPointsPerMTok: 2 })).toBeNull();
});
