import { expect, test } from 'vitest';
import {
  normalizeCharacterStates,
  normalizeGrowth,
  normalizeMood,
  normalizeOpenLoops,
  normalizeProgress,
  normalizeThrills,
  toLevel,
} from './ledgers';
import {
  parseGrowthFacts,
  parseSummaryFacts,
  parseThrills,
  renderCharactersSection,
  renderGrowthSection,
  renderMoodSection,
  renderOpenLoopsSection,
  renderProgressSection,
  renderThrillsSection,
  trimRecap,
} from './summary';

const ladder = { ladders: [{ stages: [{ id: 'R2', name: '首富' }] }] };

/** A settlement as an assistant writes it: with separators, line breaks and too much of everything. */
const given = {
  progress: normalizeProgress({ advance: 'side', node: 'N2', note: '查出｜账本\n去向' }),
  characters: normalizeCharacterStates([
    { name: '林风', location: '山门', condition: '重伤：左臂' },
    { name: '林风', location: '重名' },
    { name: '路人' },
  ]),
  openLoops: normalizeOpenLoops(['赴约', { text: '赴约' }, { text: '还剑' }, 7]),
  mood: normalizeMood({ tone: '紧', level: 7, note: '【夜】' }),
  thrills: normalizeThrills([
    { kind: '【·】', level: '大', note: ' 当众  亮剑 ' },
    { kind: '打脸', note: ' ' },
  ]),
  growth: normalizeGrowth({
    positions: { P: 'R2', Q: '二阶' },
    breakthrough: { from: 'P1', to: 'P2', foreshadowed: false, cost: '' },
    resources: { gain: ['灵石', ''], hold: ['玉佩'] },
  }),
};

test('what is written into a summary is read back from it, whatever its line endings', () => {
  const text = [
    '# 第 7 章结算',
    renderProgressSection(given.progress),
    renderCharactersSection(given.characters),
    renderOpenLoopsSection(given.openLoops),
    renderMoodSection(given.mood),
    renderGrowthSection(given.growth, ladder),
    renderThrillsSection(given.thrills),
  ].join('\n');
  expect(text).toContain('- 位置：R2 首富');
  expect(text).toContain('- 突破：P1→P2｜铺垫：否｜代价：');
  for (const file of [text, text.replaceAll('\n', '\r\n')]) {
    const { progress, characters, openLoops, mood } = given;
    expect(parseSummaryFacts(file)).toEqual({ progress, characters, openLoops, mood });
    expect(parseThrills(file)).toEqual([{ kind: '爽点', level: 3, note: '当众 亮剑' }]);
    expect(parseGrowthFacts(file)).toEqual({ ...given.growth, positions: { R: 'R2' } });
  }
  expect(given.characters).toHaveLength(1);
  expect(given.openLoops).toEqual(['赴约', '还剑']);
});

test.each([
  ['- 主线：推进｜节点：X2', null],
  ['- 主线：停滞｜说明：a｜b', { advance: 'none', node: null, note: 'ab' }],
])('progress of %s', (line, progress) => {
  expect(parseSummaryFacts(`## 本章推进\n${line}`).progress).toEqual(progress);
});

test('thrills are read from lines that authors edited', () => {
  const lines = [
    '##爽点',
    '- 【升级】突破',
    '- 【升级·超】不算',
    '- 【长到九个字的爽点类型】不算',
    ' ## 缩进的标题不结束',
    '* 【打脸·中】',
  ];
  expect(parseThrills([...lines, '# 新的一节', '- 【打脸】不在里面'].join('\n'))).toEqual([
    { kind: '升级', level: 1, note: '突破' },
    { kind: '打脸', level: 2, note: '' },
  ]);
});

test('growth is read as far as it goes', () => {
  const text = ' ## 成长 \n- 突破: P1 → P2｜铺垫：说不清\n- 资源：得 灵石、丹药｜得 法宝｜失 左臂';
  expect(parseGrowthFacts(text)).toEqual({
    positions: {},
    breakthrough: null,
    resources: { gain: ['法宝'], spend: ['左臂'], hold: [] },
  });
  expect(parseGrowthFacts('## 成长\n无')).toBeNull();
});

test.each([
  [3, [3, '3', '大', '高', '很强']],
  [2, [2.5, '中', '中等']],
  [1, [0, -1, 1.9, '', '小', null, true]],
])('level %d', (level, values) => {
  expect(values.map(toLevel)).toEqual(values.map(() => level));
});

test('a recap keeps the story and leaves the ledgers out', () => {
  const text = [
    '# 第 7 章结算',
    '- 文件：`正文/第007章.md`',
    '- 结算时间：2026/1/5 07:08:09',
    '## 摘要',
    '林风赴约。',
    '## 未了结',
    '- 还剑',
    '## 成长',
    '- 资源：得 玉佩',
    '## 爽点',
    '- 【打脸·中】亮剑',
    '## 期待复盘（作者已确认，属于叙事分析）',
    '### 细目',
    '- 【已兑现】赴约',
  ];
  expect(trimRecap(text.join('\n'))).toBe('## 摘要\n林风赴约。\n## 成长\n- 资源：得 玉佩');
});
