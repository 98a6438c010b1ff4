import { expect, test } from 'vitest';
import { joined } from './moves';

test.each([
  ['one goes on', ['a>b'], ['b>c'], ['a>c']],
  ['two change places by way of a third', ['a>t'], ['b>a'], ['t>b'], ['a>b', 'b>a']],
  ['one comes back', ['a>b'], ['b>a'], ['a>a']],
  ['another takes its place', ['a>b'], ['c>b'], ['c>b']],
  ['another takes the place that it left', ['a>b'], ['c>a', 'b>d'], ['a>d', 'c>a']],
])('moves one after another come to one each: %s', (_, ...all) => {
  const movesOf = (texts: readonly string[]) =>
    texts.map((text) => ({ from: text.split('>')[0]!, to: text.split('>')[1]! }));
  const noted = (all as string[][]).map(movesOf);
  expect([...joined(noted.slice(0, -1))].sort((a, b) => (a.from < b.from ? -1 : 1))).toEqual(noted.at(-1));
});
