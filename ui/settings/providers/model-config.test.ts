/*
 * Checks how a model is turned into a form and read back, with one complete form as the base from
 * which the cases deviate.
 */
import { expect, test } from 'vitest';
import { formOf, type ModelForm, readForm, withLevel } from './model-config';
import { presetToManual } from './provider-form';

/**
 * The blanks around the id let the tests see it trimmed. The preset gives no levels and an empty
 * map, so the complete form has to add both.
 */
const model = {
  id: ' writer ',
  name: '写手',
  manual: presetToManual({ contextWindow: 9000, supportsPdf: true }),
};
const complete: ModelForm = {
  ...formOf(model),
  levels: [' low', 'low', ''],
  levelMap: ' {"a": reasoningLevel} ',
};

test('a complete form gives the configuration, cleaned', () => {
  expect(readForm(complete, model)).toEqual({
    id: 'writer',
    name: '写手',
    manual: { ...model.manual, reasoningLevels: ['low'], reasoningLevelMap: '{"a": reasoningLevel}' },
  });
});

test('the recommended configuration replaces what was entered', () => {
  // The blank context window would be refused in a manual form; it passes because smart returns
  // before the numbers are read.
  expect(readForm({ ...complete, smart: true, contextWindow: '' }, model)).toEqual({
    id: 'writer',
    name: '写手',
  });
  expect(formOf({ id: 'a' }).smart).toBe(true);
});

// The second case blanks both numbers and expects the message for the context window, which fixes
// the order of the checks.
test.each<[Partial<ModelForm>, string]>([
  [{ id: '  ', smart: true }, '助手 ID 不能为空'],
  [{ contextWindow: '', maxOutputTokens: '' }, '上下文窗口必须为正整数'],
  [{ maxOutputTokens: '0' }, '最大输出 Token 必须为正整数'],
  [{ levels: [' '], levelMap: '' }, '推理等级至少一项'],
  [{ levelMap: ' ' }, '推理参数映射不能为空（表达式里的 reasoningLevel 会被代入当前等级值）'],
])('%o is refused', (change, reason) => {
  expect(readForm({ ...complete, ...change }, model)).toBe(reason);
});

test('a level is added once', () => {
  expect(withLevel(['low'], ' high ')).toEqual(['low', 'high']);
  expect(withLevel(['low'], 'low ')).toEqual(['low']);
});
