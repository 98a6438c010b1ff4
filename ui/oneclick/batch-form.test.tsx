// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { chapterSummaryPath, markOutdatedSummary } from '../../common/chapter-review';
import { CodedError } from '../../common/errors';
import { useOutdatedSettlements } from './batch-form';

function Form() {
  return useOutdatedSettlements('w', [5, 38, 39, 40], 41).join('、');
}

test('a batch names the chapters that were changed after their settlement, as far back as it looks', async () => {
  const summaries = new Map(
    [5, 38, 40].map((chapter) => [chapterSummaryPath(chapter), markOutdatedSummary('雨。')]),
  );
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    invoke: async (_: string, { path }: { path: string }) => {
      const text = summaries.get(path);
      if (text === undefined) throw new CodedError('NOT_FOUND', '没有这个文件');
      return { text };
    },
  });
  const page = document.createElement('div');
  const root = createRoot(page);
  await act(async () => root.render(<Form />));
  await vi.waitFor(() => expect(page.textContent).toBe('38、40'));
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
