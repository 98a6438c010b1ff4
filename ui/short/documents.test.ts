import { expect, test } from 'vitest';
import { countWords } from '../chapter/text-units';
import { cardToMarkdown, seedToMarkdown } from './document-texts';
import {
  parseShortAudit,
  parseShortCard,
  parseShortRevision,
  parseShortSeed,
  type ShortIssue,
  topIssues,
} from './documents';
import { renderManuscript, stripLeadingHeading } from './section-text';

const person = (name: string) => ({ name, role: '主角', want: '活着' });
const card = {
  title: '雨夜',
  titleCandidates: ['一', '二', '三'],
  logline: '话',
  intro: ['一', '二', '三'],
  characters: ['甲', '乙', '丙'].map(person),
  coreEmotion: '怕',
  twist: '转',
  ending: '收',
  sections: [1, 2].map((n) => ({ n, title: `第${n}`, beat: '事', hook: '钩' })),
};
const idea = '渡口少年在雨夜等一班不开的船，等来的人却拿着他父亲的船票，要他在天亮之前作出选择。';
const candidate = (title: string) => ({
  genreName: '悬疑',
  title,
  titleCandidates: ['一', '二', '三'],
  logline: '话',
  emotion: '怕',
  whyHot: '因',
  idea,
});
const seed = { candidates: ['甲', '乙', '丙'].map(candidate) };
const issue = { severity: 'minor', title: '慢', evidence: '门外', suggestion: '快' };

const FAULTS: [string, { ok: boolean; error?: string }, string][] = [
  ['no object', parseShortCard('[]', 2), '整段内容不是合法的 JSON 对象'],
  ['too many titles', asCard({ titleCandidates: Array(9).fill('名') }), 'titleCandidates 要 3–8 个备选书名'],
  [
    'a person is read before persons are counted',
    asCard({ characters: [{ name: '甲', role: '主' }] }),
    '人物 want不能为空',
  ],
  [
    'another number of sections',
    parseShortCard(JSON.stringify(card), 10),
    'sections 必须正好 10 节（现在是 2 节）',
  ],
  [
    'a gap in the numbers',
    asCard({ sections: [card.sections[0], { ...card.sections[1], n: 4 }] }),
    'sections 的 n 必须从 1 连续编号（第 2 项的 n 是 4）',
  ],
  ['two topics', asSeed({ candidates: seed.candidates.slice(1) }), 'candidates 要 3–6 个候选选题'],
  [
    'a topic that nobody could write',
    asSeed({ candidates: [candidate('甲'), { ...candidate('乙'), idea: '短'.repeat(29) }, candidate('丙')] }),
    '第 2 个候选的 idea 太短：要写成能直接开写的故事想法（至少 30 字）',
  ],
  [
    'one topic twice',
    asSeed({ candidates: ['甲', '乙', '甲'].map(candidate) }),
    '候选书名有重复：每个候选要是不一样的故事',
  ],
  [
    'a verdict in capitals',
    asAudit({ verdict: 'PASS' }),
    'verdict 必须是 pass / pass_with_notes / needs_revision 之一',
  ],
  ['no list of what was left', parseShortRevision('{"fixed":[]}', 2), 'fixed 与 skipped 都必须是数组'],
];

function asCard(patch: object) {
  return parseShortCard(JSON.stringify({ ...card, ...patch }), 2);
}
function asSeed(patch: object) {
  return parseShortSeed(JSON.stringify({ ...seed, ...patch }));
}
function asAudit(patch: object) {
  return parseShortAudit(JSON.stringify({ verdict: 'pass', issues: [], ...patch }), 8);
}

test.each(FAULTS)('%s is refused by name', (_, parsed, error) => {
  expect(parsed).toEqual({ ok: false, error });
});

test('what may be missing is read as empty, and what is too much is left out', () => {
  const sections = card.sections.map(({ n: _, ...section }) => section);
  expect(asCard({ sections })).toEqual({ ok: true, value: card });
  const signals = Array.from({ length: 12 }, (_, at) => ({ trend: `势${at}`, kind: 3 }));
  expect(asSeed({ signals })).toMatchObject({ ok: true, value: { signals: { length: 10 }, honesty: [] } });
  const issues = [...Array(21).fill({ ...issue, section: 99 }), '坏的'];
  const audit = asAudit({ issues });
  expect(audit).toMatchObject({ ok: true, value: { issues: { length: 20 } } });
  expect(audit.ok && audit.value.issues[3]).toMatchObject({ id: 'I4', section: 0, dimension: '其他' });
});

test('the gravest issues come first, equal ones as they were found', () => {
  const issues = ['minor', 'blocker', 'major', 'blocker'].map(
    (severity, at) => ({ ...issue, severity, id: `I${at}` }) as unknown as ShortIssue,
  );
  expect(topIssues({ issues }).map(({ id }) => id)).toEqual(['I1', 'I3', 'I2']);
});

test.each([
  ['## 第3节 夜雨\n\n门开了。', '门开了。'],
  ['```markdown\n# 第 3 章\n门开了。\n```', '门开了。'],
  ['#### 第3节\n门开了。', '#### 第3节\n门开了。'],
  ['# 第三节\n门开了。', '# 第三节\n门开了。'],
])('the text of %j is %j', (text, body) => {
  expect(stripLeadingHeading(text)).toBe(body);
});

test('the documents read as an author expects them', () => {
  expect(countWords('你好　世界\n')).toBe(4);
  expect(renderManuscript('', [{ n: 1, title: '开端', text: ' 门开了。 ' }])).toBe(
    '## 第 1 节 开端\n\n门开了。\n',
  );
  const sections = [2, 1].map((n) => ({ n, title: '', text: `${n}` }));
  expect(renderManuscript('雨夜', sections, ['一。', ' '])).toBe(
    '# 雨夜\n> 一。\n## 第 1 节\n\n1\n\n## 第 2 节\n\n2\n',
  );
  expect(cardToMarkdown(card)).toContain('- **甲**（主角）：想要 活着\n');
  const read = asSeed({ signals: [{ trend: '势', kind: '题材', evidence: '据' }], honesty: ['甲', '乙'] });
  expect(read.ok && seedToMarkdown(read.value)).toContain(
    '## 调研到的趋势\n- 【题材】势：据（来源：未标）\n\n> 调研边界：甲；乙\n\n## 1. 《甲》（悬疑）\n',
  );
});
