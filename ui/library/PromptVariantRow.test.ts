import { expect, test } from 'vitest';
import { patchPromptVariants } from './PromptVariantRow';

test('a unit back at the built-in text leaves the book, and an empty choice leaves nothing', () => {
  const one = patchPromptVariants(undefined, 'scene', 'tight');
  expect(one).toEqual({ scene: 'tight' });
  expect(patchPromptVariants({ ...one, write: 'x' }, 'scene', '')).toEqual({ write: 'x' });
  expect(patchPromptVariants(one, 'scene', '')).toBeUndefined();
});
