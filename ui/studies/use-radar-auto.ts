import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../common/errors';
import type { RadarAutoScan, RadarWishes } from '../../common/records/library';
import { useApp } from '../state/app-store';
import { useReadAgain } from '../state/back-online';
import { latest } from '../state/latest';
import { BACKGROUND, invoke } from '../state/request';
import type { RadarInput } from './radar';

interface RadarAutoView extends Pick<RadarAutoScan, 'enabled' | 'cadenceHours' | 'lastScanAt'> {
  /** The setting could be read; null until it was tried. */
  readonly available: boolean | null;
  readonly saving: boolean;
}

type Change = Partial<Pick<RadarAutoView, 'enabled' | 'cadenceHours'>>;

/** The pasted material stays on this computer. */
const snapshotOf = ({ material, ...input }: RadarInput): RadarWishes => input;

const savedText = ({ enabled }: Change): string => {
  if (enabled === undefined) return '自动扫描设置已保存';
  return enabled ? '自动扫描已开启：到点服务端会自动派给这台电脑执行，不用按发送' : '自动扫描已关闭';
};

const withSetting =
  ({ enabled, cadenceHours, lastScanAt }: RadarAutoScan) =>
  (before: RadarAutoView): RadarAutoView => ({
    ...before,
    available: true,
    enabled,
    cadenceHours,
    lastScanAt,
  });

/** A book's scheduled scans, as the service keeps them. */
export function useRadarAuto(workspaceId: string, active: boolean, onInput: (input: RadarWishes) => void) {
  const [view, setView] = useState<RadarAutoView>({
    available: null,
    enabled: false,
    cadenceHours: 24,
    lastScanAt: null,
    saving: false,
  });
  /** A newer load or save has overtaken whatever was asked before it. */
  const ask = useRef(latest());
  const offer = useRef(onInput);
  useEffect(() => {
    offer.current = onInput;
  });

  const load = useCallback(async () => {
    const isCurrent = ask.current();
    try {
      const setting = await invoke('radar-auto:get', { workspaceId }, BACKGROUND);
      if (!isCurrent()) return;
      setView(withSetting(setting));
      if (setting.input) offer.current(setting.input);
    } catch {
      if (isCurrent()) setView((before) => ({ ...before, available: false }));
    }
  }, [workspaceId]);
  useEffect(() => {
    if (!active) return;
    void load();
    return () => {
      ask.current();
    };
  }, [active, load]);
  useReadAgain(active && view.available === false, load);

  async function save(change: Change, input: RadarInput): Promise<void> {
    const { showToast } = useApp.getState();
    ask.current();
    const { enabled, cadenceHours } = { ...view, ...change };
    setView((before) => ({ ...before, saving: true }));
    try {
      const setting = { workspaceId, enabled, cadenceHours, input: snapshotOf(input) };
      setView(withSetting(await invoke('radar-auto:save', setting)));
      showToast('ok', savedText(change));
    } catch (error) {
      showToast('err', `自动扫描设置没存上：${messageOf(error)}`);
    } finally {
      setView((before) => ({ ...before, saving: false }));
    }
  }

  return { view, load, save };
}
