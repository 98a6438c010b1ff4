import { expect, test } from 'vitest';
import { parseBindArgv } from './bind-args';

test.each([
  [['--bind', '/书/一'], '/书/一'],
  [['--bind=/书/一'], '/书/一'],
  [['--bind=', '/书/一'], '/书/一'],
  [['--bind', '--smoke-test'], null],
  [['--bind'], null],
  [['--bind', '--x', '--bind=/later'], null],
  [['--binding=/no', '/书'], null],
  [[], null],
])('%j', (args, folder) => {
  expect(parseBindArgv(['app', '.', ...args])).toBe(folder);
});
