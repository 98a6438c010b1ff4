/*
 * Checks the rules by which presets fill model rows and connections: an answer counts only for the
 * id it was asked for, and what the user entered wins over it. The tests chain learn and withId as
 * typing and late answers would.
 */
import { expect, test } from 'vitest';
import {
  learn,
  type ModelRow,
  needsLookup,
  presetOf,
  takeSuggestion,
  tokenText,
  withId,
} from './provider-form';

const row = (id: string): ModelRow => ({ key: 1, model: { id } });
/**
 * The trailing comma yields an empty level, which has to be dropped. The output limit is absent,
 * so the default of 8192 is expected.
 */
const preset = { displayName: '写手', contextWindow: 131_072, reasoningLevels: 'low, high,' };

test('a preset fills the row that it was asked for, and leaves it with the id', () => {
  expect(needsLookup(row(' '))).toBe(false);
  const filled = learn(row('writer '), 'writer', preset);
  expect(filled.model.manual).toMatchObject({
    maxOutputTokens: 8192,
    supportsMidConversationSystem: true,
    reasoningLevels: ['low', 'high'],
  });
  expect(presetOf(filled)).toBe(preset);

  // The map is still empty, which marks the values as the preset's own, so they go with the old id
  // and the new one needs a lookup.
  const renamed = withId(filled, 'writer-2');
  expect(renamed.model.manual).toBeUndefined();
  expect(presetOf(renamed)).toBeNull();
  expect(needsLookup(renamed)).toBe(true);
  // The answer for the old id comes too late.
  expect(learn(renamed, 'writer', preset)).toBe(renamed);
});

test('what the user configured outlives another id and any preset', () => {
  // A map that is not empty makes the configuration the user's own, and withId then keeps it under
  // another id.
  const manual = { ...learn(row('a'), 'a', preset).model.manual!, reasoningLevelMap: '{}' };
  const own = withId({ ...row('a'), model: { id: 'a', manual } }, 'b');
  expect(own.model).toEqual({ id: 'b', manual });
  expect(needsLookup(own)).toBe(false);
  expect(learn(own, 'b', preset).model.manual).toBe(manual);
});

test('a suggestion fills what is blank or unchosen', () => {
  const suggestion = { suggestBaseUrl: 'http://s/v1', suggestApiType: 'anthropic-messages' };
  // The first option counts as unchosen, so the suggested type may replace it; the blank address
  // is filled likewise.
  const first = 'openai-chat-completions';
  expect(takeSuggestion({ apiType: first, baseUrl: ' ' }, suggestion)).toEqual({
    apiType: 'anthropic-messages',
    baseUrl: 'http://s/v1',
  });
  const chosen = { apiType: 'openai-responses', baseUrl: 'http://mine' } as const;
  expect(takeSuggestion(chosen, suggestion)).toEqual(chosen);
  // A suggested type that is not among the options is ignored, and the typed address stays.
  const unknown = { apiType: first, baseUrl: 'http://mine' } as const;
  expect(takeSuggestion(unknown, { suggestApiType: 'telepathy' })).toEqual(unknown);
});

test('token counts are shown in thousands of 1024', () => {
  // 131072 / 1024 is 128, while 1000 lies below 1024 and is shown as it is.
  expect([131_072, 8192, 1000].map(tokenText)).toEqual(['128K', '8K', '1000']);
});
