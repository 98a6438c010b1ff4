import { useEffect, useRef } from 'react';
import type { ModelPreset } from '../../../common/records/provider';
import { BACKGROUND, invoke } from '../../state/request';
import { idOf, type ModelRow, needsLookup } from './provider-form';

const AFTER_MS = 500;

/** Asks the service for what it knows of the ids, once the typing rests. A failed question is asked again later. */
export function usePresets(
  rows: readonly ModelRow[],
  baseUrl: string,
  onAnswer: (id: string, preset: ModelPreset | null) => void,
  enabled: boolean,
) {
  const latest = useRef({ rows, onAnswer });
  useEffect(() => {
    latest.current = { rows, onAnswer };
  });
  const ids = rows.map(idOf).join('\n');
  // biome-ignore lint/correctness/useExhaustiveDependencies: other ids are other questions.
  useEffect(() => {
    if (!enabled) return;
    let current = true;
    const ask = async () => {
      const open = new Set(latest.current.rows.filter(needsLookup).map(idOf));
      for (const model of open) {
        const question = { model, baseUrl: baseUrl || undefined };
        const answer = await invoke('agent:preset-query', question, BACKGROUND).catch(() => null);
        if (!current) return;
        if (answer) latest.current.onAnswer(model, answer.matched);
      }
    };
    const timer = setTimeout(ask, AFTER_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [ids, baseUrl, enabled]);
}
