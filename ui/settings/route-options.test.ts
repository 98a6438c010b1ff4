// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { ChatModel } from '../state/chat-models';
import { stageChoice } from './route-options';

const ref = { providerId: 'p', modelId: 'lab/writer' };
const models = [{ ref, label: '我的模型 · 写手' }] as ChatModel[];
const gone = { providerId: 'old', modelId: 'm' };

test('a stage of the book names what it would follow', () => {
  const global = { write: ref, audit: gone };
  const write = stageChoice('write', 'book', { book: {}, global }, models);
  expect(write).toMatchObject({ value: '', isGone: false, followsGlobal: true });
  expect(write.options.map(({ label }) => label)).toEqual([
    '沿用全局默认（我的助手 · 写手）',
    '我的助手 · 写手',
  ]);
  expect(stageChoice('audit', 'book', { book: {}, global }, models).options[0]!.label).toBe(
    '沿用全局默认（old/m）',
  );
  expect(stageChoice('plan', 'book', { book: {}, global }, models).options[0]!.label).toBe(
    '沿用助手面板当前的选择',
  );
});

test('a route whose assistant is gone stays chosen until the writer changes it', () => {
  const choice = stageChoice('audit', 'global', { book: { audit: ref }, global: { audit: gone } }, models);
  expect(choice).toMatchObject({ value: 'old/m', isGone: true, followsGlobal: false });
  expect(choice.options[1]).toEqual({ value: 'old/m', label: '（已不可用）old/m' });
});
