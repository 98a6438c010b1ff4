import { afterEach, expect, test } from 'vitest';
import { acceptServerRecommended, clearServerRecommended } from './model-routes';
import { describeFollow, describeStageModel, stageModelState } from './stage-model';

const ref = (modelId: string) => ({ providerId: 'p', modelId });
const usable = [ref('first'), ref('plain'), ref('global'), ref('book')];

afterEach(clearServerRecommended);

test('a choice of the book, a global one and the recommendation serve in this order', () => {
  acceptServerRecommended({ write: 'plain' }, usable);
  const book = { write: ref('book') };
  const global = { write: ref('global') };
  expect(stageModelState('write', book, global, usable, null)).toEqual({
    ref: ref('book'),
    source: 'book',
    missing: null,
    globalRef: ref('global'),
    recommendedRef: null,
  });
  expect(stageModelState('write', null, global, usable, null).source).toBe('global');
  const recommended = stageModelState('write', null, null, usable, null);
  expect(recommended).toMatchObject({ source: 'recommended', recommendedRef: ref('plain') });
  expect(describeFollow('write', recommended, '云雀')).toBe('沿用系统推荐的「写正文」助手');
});

test('an unusable choice gives way to the default model, not to the next choice, and says so', () => {
  const state = stageModelState(
    'write',
    { write: ref('gone') },
    { write: ref('global') },
    usable,
    ref('plain'),
  );
  expect(state).toEqual({
    ref: ref('plain'),
    source: 'default',
    missing: { ref: ref('gone'), from: 'book' },
    globalRef: ref('global'),
    recommendedRef: null,
  });
  expect(describeStageModel('write', state)).toBe(
    '默认助手（本书分工里选的助手现在用不了：供应商被停用 / 没有 key / 助手已移除）',
  );
  expect(describeFollow('write', state, '云雀')).toBe('沿用全局「写正文」的分工');
});

test('without a usable default model the first one serves, and without any none does', () => {
  const first = stageModelState('audit', null, null, usable, ref('gone'));
  expect(first).toMatchObject({ ref: ref('first'), source: 'first' });
  expect(describeStageModel('audit', first)).toBe('没有设默认助手，先用第一个可用的');
  const none = stageModelState('audit', null, null, [], ref('plain'));
  expect(none).toMatchObject({ ref: null, source: 'none' });
  expect(describeStageModel('audit', none)).toBe('还没有可用的助手');
});
