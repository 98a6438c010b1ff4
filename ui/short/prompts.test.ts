/*
 * Checks the wording that the prompt builders produce, mostly by looking for exact pieces of text,
 * line breaks included, so a changed blank line or label can fail a test here. The fixtures
 * `seed`, `card` and `wishes` hold the least a builder accepts, and each test spreads them and
 * adds just what it is about. The last two tests leave the prompts and cover what is fed into
 * them: skills cut to length, and knowledge entries fetched through a fake `invoke`.
 */
import { expect, test } from 'vitest';
import type { Channel, Invoke } from '../state/request';
import { resolveStepKnowledge, shortKnowledgeBlock } from './knowledge';
import { shortTrendPromptBlock, taxonomyBlock } from './prompt-blocks';
import { buildCardRepairPrompt, buildRevisePrompt, buildSectionPrompt, buildSeedPrompt } from './prompts';
import { createRun } from './run-model';
import { pickShortSkills } from './skills';

/**
 * The optional fields are left out here, so the first assertion sees a prompt with no categories,
 * title or earlier stories.
 */
const seed = {
  sectionCount: 8,
  targetWords: 8000,
  sectionWords: 1000,
  written: [],
  knowledge: '',
  resultPath: '短篇/雨夜/选题.json',
};
/**
 * Two sections, enough for a section with one before it; asking for section 3 has to fail.
 */
const card = {
  title: '雨夜',
  titleCandidates: ['一'],
  logline: '话',
  intro: ['一'],
  characters: [],
  coreEmotion: '怕',
  twist: '转',
  ending: '收',
  sections: [1, 2].map((n) => ({ n, title: `第${n}`, beat: '事', hook: '钩' })),
};
const wishes = { idea: '', extra: '', reviewNote: '' };

// The three line breaks before the rules come from two empty lines: one is the empty knowledge
// text, which still takes a place in the joined list, the other is the block's own.
test('the topic prompt says what the author prefers and has written', () => {
  expect(buildSeedPrompt(seed)).toContain(
    '## 作者的偏好\n- 题材：不限（候选各自标明题材）\n\n\n## 出候选的铁律\n1. ',
  );
  const text = buildSeedPrompt({
    ...seed,
    taxonomy: { channelName: '女频', genreName: '年代', genreHint: '旧时', tagNames: ['重生'] },
    categories: [{ name: '年代', channelName: '女频', note: '旧时' }],
    written: Array.from({ length: 15 }, (_, at) => ({ title: `篇${at}`, idea: '长'.repeat(200) })),
  });
  expect(text).toContain('- 频道：女频\n- 题材：年代（旧时）\n- 标签：重生\n');
  expect(text).toContain('- 年代（女频）：旧时\n');
  expect(text).toContain('（作者已选题材就都写那个分类）');
  // Fifteen stories go in and twelve are listed, `篇0` to `篇11`. The idea of 200 characters is cut
  // to 80 with nothing added before the line break.
  expect(text).toContain(`- 《篇11》：${'长'.repeat(80)}\n同题材`);
  expect(text).not.toContain('篇12');
});

test.each([
  [1000, 700, 1300],
  [1200, 840, 1560],
  [1667, 1167, 2167],
])('a section of %i words has %i to %i', (sectionWords, least, most) => {
  const order = { card, wishes, sectionWords, resultPath: 'x.md' };
  // The section before is blank, so there is no ending to go on from and the prompt asks for an
  // opening instead.
  const text = buildSectionPrompt({ ...order, section: 2, written: [{ n: 1, title: '', text: ' ' }] });
  expect(text).toContain(`（不要少于 ${least} 字，不要超过 ${most} 字）`);
  expect(text).toContain('## 这是第一节：开篇三行内进冲突');
  expect(() => buildSectionPrompt({ ...order, section: 3, written: [] })).toThrow('创作卡里没有第 3 节');
});

test('a section knows the ones before it whole, as many as fit, and goes on from a sentence', () => {
  const sections = [1, 2, 3, 4, 5].map((n) => ({ n, title: `第${n}`, beat: '事', hook: '钩' }));
  // Each text comes to 5017 characters. Two of them, 10034, fit into the 12000 allowed, and a
  // third would not.
  const long = `红灯亮着。${'雨'.repeat(5000)}。\n`;
  const written = sections.map(({ n, title }) => ({ n, title, text: `${title}开头。${long}${title}结尾。` }));
  const order = { card: { ...card, sections }, wishes, sectionWords: 1000, resultPath: 'x.md', written };
  const text = buildSectionPrompt({ ...order, section: 4 });
  // Section 4 gets the two nearest sections, in story order. Section 1 is dropped for lack of
  // room, section 5 because it comes later.
  expect(text.match(/第\d开头/g)).toEqual(['第2开头', '第3开头']);
  expect(text).toContain('## 上一节的结尾（从这里接着写，不要复述）\n第3结尾。\n');
  // All five sections are written, yet the first one sees none of them: what follows a section is
  // not quoted to it.
  expect(buildSectionPrompt({ ...order, section: 1 })).not.toContain('红灯');
});

test('mending and revising name what is wrong, and where', () => {
  // `previous` is a single space, which has to count as an empty file.
  const order = { ...seed, error: '少一节', previous: ' ', idea: '想法' };
  expect(buildCardRepairPrompt(order)).toContain('```\n（文件是空的）\n```');
  const issue = {
    id: 'I1',
    severity: 'major',
    section: 0,
    title: '慢',
    evidence: '据',
    suggestion: '快',
  } as const;
  // Only `extra` is filled in, with spaces around it, so the wishes block must show one trimmed
  // line.
  const text = buildRevisePrompt({
    card,
    wishes: { ...wishes, extra: ' 全文用第一人称写 ' },
    issues: [{ ...issue, dimension: '' }],
    resultPath: '修订.json',
    sections: [{ n: 1, title: '开端', text: '门开了。' }],
    sectionPaths: new Map([[1, '节/01.md']]),
  });
  expect(text).toContain('- I1（major · 全篇）慢\n  证据：据\n  建议：快\n');
  expect(text).toContain('## 作者的要求（事实以创作卡为准）\n补充要求：全文用第一人称写\n\n');
  expect(text).toContain('### 第 1 节 · 开端（文件：`节/01.md`）\n门开了。\n');
});

test('blocks without anything to say are left out', () => {
  expect(taxonomyBlock({ genreHint: '只有提示' })).toEqual([]);
  // With no reason given, the confidence must not appear either.
  const none = { reason: '', confidence: 'high' };
  const trend = {
    day: '今天',
    model: '',
    summary: '',
    declining: [],
    newTags: [],
    honesty: [],
    rising: [{ id: '悬疑', ...none }],
    signals: [{ trend: '势', evidence: '', source: '', confidence: '' }],
  };
  const lines = shortTrendPromptBlock(trend);
  // The first two lines are the empty one and the heading, so the slice holds the two lists that
  // have entries and shows that the empty ones left no line between.
  expect(lines.slice(2, 4)).toEqual(['- 在涨：悬疑', '- 趋势依据：势（未写来源，未写把握）']);
});

test('a skill is taken along when it is on, and no longer than it may be', () => {
  // The empty name makes the skill fall back on its key, and the body is longer than a skill may
  // be.
  const skill = { id: 's', skillKey: 'novel-short-story', name: '', enabled: true, body: '法'.repeat(3500) };
  const [picked] = pickShortSkills([skill], 'write');
  expect(picked?.name).toBe('novel-short-story');
  expect(picked?.body).toHaveLength(3016);
  expect(pickShortSkills([{ ...skill, enabled: false }], 'write')).toEqual([]);
});

test('chosen knowledge is read entry by entry; an empty choice asks for nothing', async () => {
  const asked: unknown[] = [];
  const invoke = (async (channel: Channel, arg: { id: string }) => {
    // A call without an id would be noted under its channel, so `asked` would also reveal a
    // request that is not for an entry.
    asked.push(arg.id ?? channel);
    // One entry fails on purpose: the text of the other has to survive it.
    if (arg.id === 'b') throw new Error('没有了');
    return { title: '反转', category: '', content: ' 先埋线 ' };
  }) as unknown as Invoke;
  const run = createRun({ workspaceId: 'ws', title: '', idea: '', targetWords: 8000 }, 1);
  const withEntries = (entryIds: string[]) => ({ ...run, knowledge: { off: false, entryIds } });
  const text = await resolveStepKnowledge({ invoke }, 'ws', withEntries(['a', 'b']), 'card');
  expect(text).toBe('【知识·条目】反转\n先埋线');
  expect(asked).toEqual(['a', 'b']);
  expect(await resolveStepKnowledge({ invoke }, 'ws', withEntries([]), 'card')).toBe('');
  // Still two calls, so the empty choice was answered without asking the core for anything.
  expect(asked).toHaveLength(2);
  expect(shortKnowledgeBlock(' ')).toBe('');
});
