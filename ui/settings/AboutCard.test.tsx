// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { AboutCard, type UpdateCheck } from './AboutCard';

afterEach(() => vi.unstubAllGlobals());

const VERSIONS = { app: '1.0.0', shell: '', node: '20' };

function Card() {
  const [update, setUpdate] = useState<UpdateCheck | null>(null);
  return <AboutCard versions={VERSIONS} update={update} onUpdate={setUpdate} />;
}

test('a newer version leads to its download', async () => {
  const release = {
    version: '1.1.0',
    releaseNotes: '',
    forceUpdate: false,
    downloadUrl: 'https://example.com/a',
  };
  const invoke = vi.fn(async (channel: string) => (channel === 'app:check-update' ? release : undefined));
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', { invoke, on: () => () => {} });
  const shown = document.createElement('div');
  const root = createRoot(shown);
  const press = (name: string) =>
    act(async () => [...shown.querySelectorAll('button')].find((one) => one.textContent === name)!.click());
  await act(async () => root.render(<Card />));
  await press('检查更新');
  expect(shown.textContent).toContain('发现新版本 1.1.0（当前 1.0.0）');
  await press('前往下载');
  expect(invoke).toHaveBeenLastCalledWith('shell:open-external', { url: release.downloadUrl });
  await act(async () => root.unmount());
});
