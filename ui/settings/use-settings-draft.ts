import { useState } from 'react';
import type { ClientSettings } from '../../common/records/settings';
import { useApp } from '../state/app-store';
import { changesOf, rebaseDraft } from './draft';
import { useStep } from './use-step';

export type EditSettings = (patch: Partial<ClientSettings>) => void;

/** The working copy of the settings, which follows what others store meanwhile. */
export function useSettingsDraft() {
  const stored = useApp(({ settings }) => settings);
  const [copy, setCopy] = useState({ stored, draft: stored });
  const { running, run } = useStep();

  let { draft } = copy;
  if (copy.stored !== stored) {
    draft = rebaseDraft(copy.draft, copy.stored, stored);
    setCopy({ stored, draft });
  }

  const edit: EditSettings = (patch) =>
    setCopy((now) => (now.draft ? { ...now, draft: { ...now.draft, ...patch } } : now));
  const changes = draft && stored ? changesOf(draft, stored) : {};
  const isChanged = Object.keys(changes).length > 0;
  const save = () =>
    run('save', async () => {
      const { saveSettings, showToast } = useApp.getState();
      if (!isChanged) return showToast('ok', '没有需要保存的修改');
      await saveSettings(changes);
      showToast('ok', '设置已保存');
    });
  return { draft, edit, isChanged, save, saving: running !== null };
}
