import { expect, test } from 'vitest';
import { createImportGuard } from './import-guard';

const TIMES = { createdAt: '2026-01-01', updatedAt: '2026-01-02' };

test('an entry that somebody has worked on, or that came from another folder, is left alone', async () => {
  const settings = new Map<string, unknown>();
  const contents = new Map<string, string>();
  let moved = '';
  const guard = createImportGuard({
    store: {
      getSetting: <T>(key: string, fallback: T) => (settings.get(key) as T | undefined) ?? fallback,
      setSetting: (key, value) => void settings.set(key, value),
    },
    entries: async () => ({
      items: [...contents.keys()].map((id) => ({ id, sourcePath: id, ...TIMES }) as never),
    }),
    isThere: async (folder) => folder !== moved,
    read: async (id) => ({ content: contents.get(id)! }),
  });
  const item = (sourcePath: string, content: string) => ({
    title: sourcePath,
    category: 'method',
    sourcePath,
    content,
  });
  const free = async (from: string, ...items: ReturnType<typeof item>[]) =>
    (await guard.free('base', from, items)).map(({ sourcePath }) => sourcePath);
  const notes = [item('江.md', '江有三条。'), item('雨.md', '雨下了一夜。')];

  expect(await free('/笔记', ...notes)).toEqual(['江.md', '雨.md']);
  guard.remember('base', '/笔记', notes);
  for (const { sourcePath, content } of notes) contents.set(sourcePath, `${content}\n`);
  contents.set('雨.md', '雨下了一夜，天亮才停。');
  expect(await free('/笔记', item('江.md', '江有四条。'), item('雨.md', '雨停了。'))).toEqual(['江.md']);
  expect(await free('/别的笔记', item('江.md', '另一条江。'))).toEqual([]);
  // A folder that is gone may lie on a disk that is unplugged: it has moved where its notes come again.
  const mountain = item('山.md', '山在北边。');
  guard.remember('base', '/笔记', [mountain]);
  contents.set('山.md', mountain.content);
  moved = '/笔记';
  expect(await free('/别的笔记', item('江.md', '另一条江。'))).toEqual([]);
  const renewed = [item('江.md', '江有四条。'), item('雨.md', '雨停了。'), mountain];
  expect(await free('/新家/笔记', ...renewed)).toEqual(['江.md', '山.md']);
  contents.set('旧.md', '别处导入后改过。');
  expect(await free('/笔记', item('旧.md', '新的。'), item('旧.md', '别处导入后改过。'))).toEqual(['旧.md']);
});
