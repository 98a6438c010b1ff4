import type { ClientSettings } from '../../common/records/settings';

type Key = keyof ClientSettings;

const keysOf = (settings: ClientSettings) => Object.keys(settings) as Key[];

/** What has to be sent to store the draft. */
export const changesOf = (draft: ClientSettings, stored: ClientSettings): Partial<ClientSettings> =>
  Object.fromEntries(keysOf(draft).flatMap((key) => (draft[key] === stored[key] ? [] : [[key, draft[key]]])));

/** The draft over settings that changed: unsaved edits stay, except where the stored value itself is another now. */
export function rebaseDraft(
  draft: ClientSettings | null,
  before: ClientSettings | null,
  after: ClientSettings | null,
): ClientSettings | null {
  if (!draft || !before || !after) return after;
  const edits = Object.entries(changesOf(draft, before)).filter(
    ([key]) => before[key as Key] === after[key as Key],
  );
  return { ...after, ...Object.fromEntries(edits) };
}
