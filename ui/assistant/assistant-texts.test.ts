import { expect, test } from 'vitest';
import type { DesktopAgentInfo, DesktopAgentModel } from '../../common/records/provider';
import { foldTodos } from './AgentStatusPanel';
import { desktopUnavailableText, groupDesktopModels, keepModelKey, splitModelLabel } from './desktop-agent';
import { fmtElapsed } from './elapsed';
import { moveItem, thinkLabel } from './live-texts';
import { previewOf } from './MsgMinimap';
import { chooseModel, settleRoute } from './model-choice';

test.each([
  [1_499, '持续了几秒'],
  [1_500, '持续了 2 秒'],
  [60_000, '持续了 1 分'],
  [61_000, '持续了 1 分 1 秒'],
])('%i ms of thinking: %s', (ms, text) => expect(thinkLabel(ms)).toBe(text));

test.each([
  [59_999, '59 秒'],
  [60_000, '1 分 0 秒'],
  [3_600_000, '1 小时 0 分'],
])('%i ms of work: %s', (ms, text) => expect(fmtElapsed(ms)).toBe(text));

test.each([
  [2, 0, [3, 1, 2]],
  [0, 2, [2, 3, 1]],
  [1, 3, [1, 2, 3]],
  [-1, 0, [1, 2, 3]],
])('the item at %i moves to %i', (from, to, moved) => expect(moveItem([1, 2, 3], from, to)).toEqual(moved));

test('a long to-do list shows what is open, and the last that was done', () => {
  const todos = [...'ABCDEFGHI'].map((content, at) => ({
    content,
    status: at < 3 ? ('completed' as const) : ('pending' as const),
  }));
  const shown = (list: typeof todos) => foldTodos(list, false).map(({ content }) => content);
  expect(shown(todos).join('')).toBe('DEFGHIC');
  expect(shown(todos.slice(0, 8))).toHaveLength(8);
  expect(shown(todos.map((todo) => ({ ...todo, status: 'pending' })))).toHaveLength(9);
});

test.each([
  ['user', ' \n ', '你：（空）'],
  ['assistant', `${'雨'.repeat(64)}\n`, '雨'.repeat(64)],
  ['error', `a\n\nb${'雨'.repeat(62)}`, `出错：a b${'雨'.repeat(61)}…`],
] as const)('the map previews what %s said', (role, content, text) =>
  expect(previewOf({ role, content })).toBe(text),
);

test.each([
  ['甲 · 乙', { prefix: '甲', name: '乙' }],
  ['甲 · 乙 · 丙', { prefix: '甲', name: '乙 · 丙' }],
  ['·乙', { name: '·乙' }],
  ['我的模型 · 乙', { prefix: '我的助手', name: '乙' }],
])('the label %s has two halves', (label, halves) => expect(splitModelLabel(label)).toEqual(halves));

const model = (providerId: string, modelId: string): DesktopAgentModel => ({
  providerId,
  modelId,
  label: `${providerId} · ${modelId}`,
  source: 'custom',
});

test('a provider that comes back opens a group of its own', () => {
  const groups = groupDesktopModels([model('A', '1'), model('A', '2'), model('B', '3'), model('A', '4')]);
  expect(groups.map(({ prefix, items }) => [prefix, items.length])).toEqual([
    ['A', 2],
    ['B', 1],
    ['A', 1],
  ]);
});

const READY: DesktopAgentInfo = {
  hostBound: true,
  hostDeviceName: '书房',
  hostOnline: true,
  ready: true,
  defaultModel: model('A', '2'),
  models: [model('A', '1'), model('A', '2')],
};

test('a host’s assistant says why it takes no work, the first reason first', () => {
  const said = (change: Partial<DesktopAgentInfo>) => desktopUnavailableText({ ...READY, ...change });
  expect(desktopUnavailableText(null)).toBe('读取中…');
  expect(said({ error: '模型丢了', hostBound: false })).toBe('读取主设备状态失败：助手丢了');
  expect(said({ hostBound: false, hostOnline: false })).toContain('还没有主设备');
  expect(said({ hostOnline: false, ready: false, hostDeviceName: null })).toContain('主设备「未知」不在线');
  expect(said({ ready: false })).toContain('「书房」还没有配置云端助手');
  expect(said({})).toBeNull();
  expect(['A/1', 'A/9', ''].map((key) => keepModelKey(READY, key))).toEqual(['A/1', 'A/2', 'A/2']);
});

test('the next message’s model: routed, then picked for this chat, then the chat’s own, then the default', () => {
  const models = ['1', '2', '3', '4'].map((id) => ({
    ref: { providerId: 'A', modelId: id },
    label: id,
    providerName: 'A',
    name: id,
    managed: false,
  }));
  const chat = { id: 'c', provider_id: 'A', model_id: '2' };
  const manual = { workspaceId: 'w', chatId: 'c', key: 'A/3' };
  const base = {
    workspaceId: 'w',
    chat,
    manual: null,
    routed: null,
    defaultModel: { providerId: 'A', modelId: '4' },
  };
  const chosen = (change: object) => chooseModel(models, { ...base, ...change })?.name;
  expect(chosen({ manual, routed: { stage: 'audit', key: 'A/1', from: 'book' } })).toBe('1');
  expect(chosen({ manual })).toBe('3');
  expect(chosen({ manual: { ...manual, chatId: 'other' } })).toBe('2');
  expect(chosen({ chat: null })).toBe('4');
  expect(chosen({ chat: { ...chat, model_id: 'gone' } })).toBe('1');
  expect(chooseModel([], base)).toBeUndefined();

  const route = { stage: 'audit', ref: { providerId: 'A', modelId: 'gone' }, from: 'book' } as const;
  expect(settleRoute(route, models, base.defaultModel)).toEqual({
    routed: { stage: 'audit', key: 'A/4', from: 'default' },
    routeMiss: { stage: 'audit', key: 'A/gone' },
  });
});
