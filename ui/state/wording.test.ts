import { expect, test } from 'vitest';
import { assistantDisplayText } from './wording';

test.each([
  ['人格模型与心智模型', '人格画像与心智框架'],
  ['这个模型不可用', '这个助手不可用'],
  ['Agent 已停止，agents 不变', '助手 已停止，agents 不变'],
])('%s', (said, shown) => expect(assistantDisplayText(said)).toBe(shown));
