import type { KnowledgeEntry } from '../../common/records/knowledge';
import { readStored, writeStored } from '../state/storage';
import type { Center, CenterState, Draft } from './center';

const KEY = 'nimbra.knowledge.draft';
const WRITE_DELAY_MS = 400;

/** What was typed and not saved, with the place where it belongs. */
interface KeptDraft {
  readonly baseId: string;
  /** The entry as it was when its editing began; null: a new one. */
  readonly detail: KnowledgeEntry | null;
  readonly draft: Draft;
}

function readKept(): KeptDraft | null {
  try {
    const kept = JSON.parse(readStored(KEY) ?? 'null') as KeptDraft | null;
    const texts = kept && [kept.draft.title, kept.draft.body, kept.draft.tags, kept.draft.category];
    const isWhole = texts?.every((text) => typeof text === 'string');
    return isWhole && (kept?.detail === null || Array.isArray(kept?.detail.tags)) ? kept : null;
  } catch {
    return null;
  }
}

export const isDraftKept = (): boolean => readKept() !== null;

/** Remembers what is typed until it is saved or given up: closing the tab must not cost a sentence. */
export function keepDraft(center: Center): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: CenterState | null = null;
  const write = () => {
    clearTimeout(timer);
    if (!waiting?.baseId) return;
    const { baseId, mode, draft } = waiting;
    const detail = mode === 'edit' ? waiting.detail : null;
    writeStored(KEY, JSON.stringify({ baseId, detail, draft } satisfies KeptDraft));
    waiting = null;
  };
  const unsubscribe = center.store.subscribe((state, before) => {
    if (state.mode === 'read') {
      if (before.mode === 'read') return;
      clearTimeout(timer);
      waiting = null;
      writeStored(KEY, null);
    } else if (state.mode === before.mode && state.draft !== before.draft) {
      clearTimeout(timer);
      waiting = state;
      timer = setTimeout(write, WRITE_DELAY_MS);
    }
  });
  window.addEventListener('pagehide', write);
  return () => {
    write();
    unsubscribe();
    window.removeEventListener('pagehide', write);
  };
}

/** Opens the page where it was left: answers whether something typed was waiting there. */
export async function resumeDraft(center: Center): Promise<boolean> {
  const kept = readKept();
  const { getState, setState } = center.store;
  await center.loadBases(kept?.baseId);
  const { baseId, mode } = getState();
  if (!kept || baseId !== kept.baseId || mode !== 'read') return false;
  const { detail, draft } = kept;
  // Saving compares with this entry: what another device has written since is not covered unasked.
  setState({ entryId: detail?.id ?? null, detail, mode: detail ? 'edit' : 'create', draft });
  return true;
}
