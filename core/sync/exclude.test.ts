import { expect, test } from 'vitest';
import { detectCaseConflicts, ExcludeMatcher, evaluateGates, isHiddenBy } from './exclude';

const RULES = ['cache', '*.tmp', '/drafts/', '!keep.tmp', '', '# 说明'];

test.each<[string[], string, boolean, boolean]>([
  [RULES, 'a/cache', true, true],
  [RULES, 'a/cache/x.md', false, true],
  [RULES, 'a/b/x.tmp', false, true],
  [RULES, 'a/keep.tmp', false, false],
  [RULES, 'drafts', true, true],
  [RULES, 'sub/drafts', true, false],
  [RULES, '说明', false, false],
  [['*.MD'], 'Notes.md', false, true],
  [['**/cache'], 'cache', true, true],
  [['**/cache'], 'a/b/cache', true, true],
  [['**/cache'], 'xcache', true, true],
  [['卷一/*.md'], '卷一/深/a.md', false, false],
  [['第?章.md'], '卷一/第1章.md', false, true],
  [['a[1].md'], 'a[1].md', false, true],
  [['a[1].md'], 'a1.md', false, false],
  [['build/'], 'build', true, true],
  [['build/'], 'build', false, false],
  [['build/'], 'src/build/out.txt', false, true],
  [['!a.md', 'a.md'], 'a.md', false, true],
  [['a.md', '!a.md'], '\\a.md', false, false],
])('rules %j on %s', (rules, path, isDir, excluded) => {
  expect(new ExcludeMatcher(rules).isExcluded(path, isDir)).toBe(excluded);
});

test('any rule hides what it says, and takes no time for it', () => {
  let state = 7;
  const below = (count: number) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    return (state >>> 8) % count;
  };
  const text = (signs: string, length: number) =>
    Array.from({ length: below(length) }, () => signs[below(signs.length)]).join('');
  const meaning: Readonly<Record<string, string>> = { '*': '[^/]*', '?': '[^/]', '.': '\\.' };
  for (let round = 0; round < 40_000; round++) {
    const rule = `/${text('aAb/.章?***', 9)}b`;
    const source = rule.replace(/^\/+/, '').replace(/\*\*\/?|[*?.]/g, (sign) => meaning[sign] ?? '[^]*');
    const path = text('aBb/.章', 12).replace(/^\/+/, '');
    const expected = new RegExp(`^${source}$`, 'iu').test(path);
    expect([rule, path, new ExcludeMatcher([rule]).isExcluded(path)]).toEqual([rule, path, expected]);
  }
  const slow = new ExcludeMatcher([`${'*a'.repeat(30)}*b`, `${'**/'.repeat(30)}*.tmp`]);
  const before = performance.now();
  for (let round = 0; round < 100; round++) slow.isExcluded(`${'a'.repeat(200)}/${'a/'.repeat(200)}c`);
  expect(performance.now() - before).toBeLessThan(5000);
});

test('a rule hides what lies below an excluded folder', () => {
  const exclude = new ExcludeMatcher(['/drafts/']);
  expect(exclude.isExcluded('drafts/a/x.md')).toBe(false);
  expect(isHiddenBy(exclude, 'drafts/a/x.md')).toBe(true);
  expect(isHiddenBy(exclude, 'sub/drafts/x.md')).toBe(false);
});

test('the gates name the reason for the user', () => {
  const exclude = new ExcludeMatcher(['*.bak']);
  const gate = (relPath: string) => evaluateGates({ relPath, isDirectory: false }, exclude);
  expect(gate('卷一/é.md')).toEqual({ ok: true, relPath: '卷一/é.md' });
  expect(gate('a:b.md')).toEqual({ ok: false, reason: 'case_conflict', detail: '名称含禁用字符：a:b.md' });
  expect(gate('　第一章.md')).toEqual({ ok: false, reason: 'case_conflict', detail: '名称首尾有空白' });
  expect(gate('a.bak')).toEqual({ ok: false, reason: 'excluded', detail: '命中排除规则' });
});

test('only names of one folder that differ by case are in conflict', () => {
  const paths = [
    'Ch1.md',
    'ch1.md',
    'CH1.md',
    'A/x.md',
    'B/x.md',
    'C',
    'c',
    'C/y.md',
    'c/y.md',
    'z.md',
    'z.md',
  ];
  expect([...detectCaseConflicts(paths)].sort()).toEqual(
    ['CH1.md', 'Ch1.md', 'ch1.md', 'C', 'c', 'C/y.md', 'c/y.md'].sort(),
  );
});
