import { expect, test } from 'vitest';
import { sanitizeBookProfileInput } from './book-profile-input';

test.each([
  [
    {
      workspaceId: 'w',
      title: '夜雨',
      genre: 7,
      isBook: null,
      targetChapters: null,
      updatedAt: 5,
      cover: 'x',
    },
    { title: '夜雨', isBook: null, targetChapters: null, updatedAt: 5 },
  ],
  [{ targetChapters: Number.POSITIVE_INFINITY, isBook: 'yes', settings: [] }, {}],
  [{ settings: { short: '  ', targetWords: Number.NaN, other: 1 } }, { settings: {} }],
  [
    {
      settings: {
        styleIds: [1, 'calm'],
        short: 'x'.repeat(4001),
        proseSkill: 'x'.repeat(65),
        promptVariants: 'x'.repeat(9000),
      },
    },
    { settings: { styleIds: ['calm'], promptVariants: 'x'.repeat(9000) } },
  ],
  [
    { settings: { short: 'x'.repeat(4000), proseSkill: 'off', targetWords: 0 } },
    { settings: { short: 'x'.repeat(4000), proseSkill: 'off', targetWords: 0 } },
  ],
])('%# only what the service takes is sent', (given, sent) => {
  expect(sanitizeBookProfileInput(given)).toEqual(sent);
});
