/*
 * Checks how a draft is carried over newly stored settings, and what is left to send afterwards.
 */
import { expect, test } from 'vitest';
import type { ClientSettings } from '../../common/records/settings';
import { changesOf, rebaseDraft } from './draft';

const stored = { theme: 'light', bgImage: '', uiZoom: 1, apiBase: 'http://a' } as ClientSettings;

test('an unsaved edit survives a save of other keys, and yields to a newer stored value', () => {
  // The theme stays dark because the stored one is light before and after; the zoom of 1.4 gives
  // way because the stored one went from 1 to 1.1.
  const draft = { ...stored, theme: 'dark', uiZoom: 1.4 } as ClientSettings;
  const after = { ...stored, bgImage: 'b.png', uiZoom: 1.1 } as ClientSettings;
  const next = rebaseDraft(draft, stored, after)!;
  expect(next).toEqual({ ...stored, bgImage: 'b.png', theme: 'dark', uiZoom: 1.1 });
  expect(changesOf(next, after)).toEqual({ theme: 'dark' });
});

test('settings that arrive or go away take the draft with them', () => {
  expect(rebaseDraft(null, null, stored)).toBe(stored);
  expect(rebaseDraft(stored, stored, null)).toBeNull();
});
