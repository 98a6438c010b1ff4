// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { OcrText } from '../../common/records/ocr';
import { useApp } from '../state/app-store';
import { OcrRow } from './OcrRow';
import type { OcrArchive } from './use-ocr-archive';

test('a book that goes away while a text is being added leaves no open panel without a word', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', { invoke: async () => [], on: () => () => {} });
  useApp.setState({ workspaces: [] });
  const text = { id: 't', textContent: '残卷', category: '', usageCount: 0, charCount: 2, pageCount: 1 };
  const archive = { list: {}, bases: [null, () => {}], files: [null, () => {}] };
  const host = document.createElement('div');
  const root = createRoot(host);
  await act(async () =>
    root.render(
      <OcrRow
        text={text as unknown as OcrText}
        archive={{ ...archive, panel: { id: 't', kind: 'append' } } as unknown as OcrArchive}
        onFilter={() => {}}
      />,
    ),
  );
  expect(host.querySelector('[aria-expanded="true"]')?.textContent).toBe('收起');
  expect(host.textContent).toContain('先在「我的书」选一本书');
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
