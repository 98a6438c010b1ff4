import { beforeEach, expect, test, vi } from 'vitest';
import type { ChapterMoves } from '../../common/records/sync';
import type { Invoke } from '../state/request';
import { followChapterMoves } from './follow-moves';
import { readChapterField, writeChapterField } from './stage-inputs';

const stored = new Map<string, string>();
beforeEach(() => {
  stored.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
});

test('what the author wants of each chapter goes where the chapter goes, once', async () => {
  const moves: ChapterMoves[] = [
    {
      id: 7,
      workspaceId: 'w',
      places: [
        ['1', '旧章资料/第001章 7'],
        ['2', '1'],
        ['3', '2'],
      ],
    },
  ];
  const invoke = (async () => moves) as unknown as Invoke;
  for (const [chapter, intent] of [
    [1, '甲'],
    [2, '乙'],
    [3, '丙'],
    [4, '丁'],
  ] as const) {
    writeChapterField('w', chapter, 'intent', intent);
  }
  writeChapterField('w', 2, 'awaitingAudit', '在写');
  const intents = () => [1, 2, 3, 4].map((chapter) => readChapterField('w', chapter, 'intent'));
  await Promise.all([followChapterMoves(invoke), followChapterMoves(invoke)]);
  await followChapterMoves(invoke);
  expect(intents()).toEqual(['乙', '丙', '', '丁']);
  expect([...stored.values()]).toContain('甲');
  expect(readChapterField('w', 2, 'awaitingAudit')).toBe('在写');
});
