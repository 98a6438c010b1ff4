import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../common/errors';
import { REF_PLAN_PATH } from '../book/layout';
import { readWorkspaceText } from '../book/writing-file';
import { latest } from '../state/latest';
import { invoke } from '../state/request';
import { lengthOf } from './checks';
import { parseReferenceDraft, type ReferenceDraft, writeReferenceDraft } from './reference-draft';
import type { ReferenceItem } from './reference-plan';

const MAX_CHARS = 300;

export const isSoundTransfer = ({ transfer }: ReferenceItem): boolean =>
  transfer.trim() !== '' && lengthOf(transfer) <= MAX_CHARS;
export const isSoundHow = ({ how }: ReferenceItem): boolean => lengthOf(how) <= MAX_CHARS;
export const isValidDraft = ({ plan }: ReferenceDraft): boolean =>
  plan.items.every((item) => isSoundTransfer(item) && isSoundHow(item));

/** The borrow plan on screen. Every change that is sound goes to its file at once, one after the other. */
export function useReferenceDraft(ws: string, onError: (message: string) => void) {
  const [draft, setDraft] = useState<ReferenceDraft | null>(null);
  /** How many writes are not yet done. */
  const [saving, setSaving] = useState(0);
  const queue = useRef(Promise.resolve());
  /** A file that was read before something else was shown is out of date. */
  const ask = useRef(latest());
  const tell = useRef(onError);
  useEffect(() => {
    tell.current = onError;
  });

  /** The plan as its file has it, as far as this screen knows. */
  const filed = useRef<ReferenceDraft | null>(null);

  const show = useCallback((next: ReferenceDraft | null) => {
    ask.current();
    filed.current = next;
    setDraft(next);
  }, []);

  /** Takes the draft in the file, if there is one. */
  const load = useCallback(async (): Promise<ReferenceDraft | null> => {
    const isCurrent = ask.current();
    const json = await readWorkspaceText(invoke, ws, REF_PLAN_PATH);
    if (!json?.trim() || !isCurrent()) return null;
    try {
      const found = parseReferenceDraft(json);
      filed.current = found;
      setDraft(found);
      return found;
    } catch (error) {
      tell.current(messageOf(error));
      return null;
    }
  }, [ws]);
  useEffect(
    () => () => {
      ask.current();
    },
    [],
  );

  function update(next: ReferenceDraft): void {
    ask.current();
    setDraft(next);
    if (!isValidDraft(next)) return;
    setSaving((count) => count + 1);
    queue.current = queue.current
      .then(async () => {
        const kept = await writeReferenceDraft(invoke, ws, next, filed.current);
        filed.current = next;
        if (kept) tell.current(`参考处置刚在别处改过：那一份存为 ${kept}，这里按你选的保存了`);
      })
      .catch((error) => tell.current(`没能保存参考处置：${messageOf(error)}`))
      .then(() => setSaving((count) => count - 1));
  }
  return { draft, isSaving: saving > 0, show, load, update };
}
