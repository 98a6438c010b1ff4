/** The address hashes, as prefixes, of the windows beside the main one. */
const AUX_WINDOW_HASHES = ['#agent-live', '#doc', '#compose', '#agent-center'] as const;

const hash = (globalThis as { location?: Location }).location?.hash ?? '';

export const IS_AGENT_LIVE_WINDOW = hash.startsWith('#agent-live');
export const IS_AGENT_CENTER_WINDOW = hash.startsWith('#agent-center');
export const IS_DOC_WINDOW = hash.startsWith('#doc');
export const IS_COMPOSER_WINDOW = hash.startsWith('#compose');
export const IS_MAIN_WINDOW = !AUX_WINDOW_HASHES.some((prefix) => hash.startsWith(prefix));

/** A window that was opened for one file and may hold text that is saved nowhere else yet. */
export const HOLDS_ONE_FILE = IS_DOC_WINDOW || IS_COMPOSER_WINDOW;
