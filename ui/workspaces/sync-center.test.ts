import { expect, test } from 'vitest';
import { phaseText, skipGroups } from './sync-center';

test('skipped files stand by reason, in the order of the list', () => {
  const file = (path: string, reason: string) => ({
    workspaceId: 'w1',
    path,
    reason,
    size: 1,
    ext: 'md',
    detectedAt: 0,
  });
  const groups = skipGroups([
    file('b', 'invalid'),
    file('a', 'case_conflict'),
    file('c', 'invalid'),
    file('d', 'new'),
  ]);
  expect(groups.map(({ label, files }) => [label, files.map(({ path }) => path)])).toEqual([
    ['路径不合法', ['b', 'c']],
    ['文件名大小写冲突', ['a']],
    ['new', ['d']],
  ]);
});

test('an engine that never reported is none', () => {
  expect([undefined, 'dreaming', 'idle'].map((phase) => phaseText(phase).text)).toEqual([
    '未托管',
    '未托管',
    '目录已是最新',
  ]);
});
