import { expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import type { Invoke } from '../state/request';
import { unsavedFiles, windowDrafts } from './drafts';
import { rescueDrafts } from './rescue-drafts';

test('text whose file is gone becomes a file of its own; any other failure leaves it alone', async () => {
  const failures: Readonly<Record<string, string>> = { gone: 'NOT_FOUND', unknown: 'NETWORK' };
  const files: Record<string, string> = {};
  const invoke = (async (channel: string, arg: Record<string, string>) => {
    const failure = failures[arg.id ?? ''];
    if (failure) throw new CodedError(failure, '');
    if (channel === 'file:write') files[arg.path!] = arg.text!;
    return {};
  }) as never as Invoke;
  const at = new Date(2026, 2, 5, 9, 7, 3).getTime();
  for (const id of ['gone', 'unknown', 'there']) {
    await windowDrafts('w').write(id, { text: id, baseSha: null, sent: [], path: `正文/${id}.md`, at });
  }
  expect(await rescueDrafts(invoke, 'w')).toEqual(['gone（我的修改 0305-090703）.md']);
  expect(files).toEqual({ '正文/gone（我的修改 0305-090703）.md': 'gone' });
  expect(unsavedFiles('w').map(({ nodeId }) => nodeId)).toEqual(['unknown', 'there']);
});
