import { expect, test } from 'vitest';
import { ladderBlock, ladderKbSummary } from './growth-blocks';
import { validateLadder } from './growth-check';
import { expandIds, type GrowthLadder, parseGrowthLadder } from './growth-ladder';
import { growthActionPrompts } from './growth-prompts';
import { detailMissing, resolveStage, stageBlock } from './growth-stage';
import { growthState } from './growth-state';
import { type GrowthFacts, NO_RESOURCES } from './ledgers';

const FILE = `# 成长阶梯
- 版本：3
- 更新时间：2026-01-02
- 锚点版本：2

## 阶段总表
- T1 · 第001-030章 · 初入宗门 · 节点：N1 · 力量：P1-P2 · 财富：W1 · 对手：外门弟子
- T2｜第031-120章｜内门争锋｜节点：N2｜力量：P2｜地位：S2
- T3 · 待定 · 远行

## 力量体系：修炼境界（P）
说明：这一行不是条目
- P1 · 炼气 · 能力：引气入体 · 参照：凡人之上 · 代价：耗寿
- P2 · 筑基 · 能力：御剑 · 参照：百年寿元 · 门槛：筑基丹 · 代价：经脉受损
### 仍在这一节
- P3 · 金丹 · 突破：渡劫
- P4 · 元婴
- P5 · 化神
- P6 · 合体

## 财富
- 币值锚：一两银子够一家吃一月
- W1 · 温饱 · 标志：有屋
- W2 · 小康

## 资源
- 筑基丹 · 适用：P1-P2 · 获取：宗门大比 · 稀缺：三年一颗
- 灵石 · 适用：通用 · 获取：矿脉
- 金丹诀 · 适用：P3

## 人际关系
- 规则：师徒不相残 · 例外：叛门
- 林风↔苏晚 · 类型：师徒 · 走向：决裂

## 角色
- 林风 · 定位：主角 · 起点：P1 · 终点：P5
## 金手指曲线
- T1 · 能看见残卷
## 防线
- 不许跨大境界取胜
- 突破必有代价
## 修订记录
- 随便写写
`;
const ladder = parseGrowthLadder(FILE)!;

test('the file is read section by section', () => {
  expect(ladder).toMatchObject({
    version: 3,
    updatedAt: '2026-01-02',
    anchorVersion: 2,
    ladders: [
      { axis: 'power', title: '修炼境界', prefix: 'P', note: '' },
      { axis: 'wealth', title: '', prefix: 'W', note: '币值锚：一两银子够一家吃一月' },
    ],
    relations: { rules: ['规则：师徒不相残；例外：叛门'], links: [{ name: '林风↔苏晚' }] },
    guards: ['不许跨大境界取胜', '突破必有代价'],
    rawLength: FILE.length,
  });
  expect(ladder.ladders.map(({ stages }) => stages.length)).toEqual([6, 2]);
  expect(ladder.timeline[0]).toEqual({
    id: 'T1',
    name: '初入宗门',
    from: 1,
    to: 30,
    rangeText: '第001-030章',
    fields: { 节点: 'N1', 力量: 'P1-P2', 财富: 'W1', 对手: '外门弟子' },
  });
  expect(ladder.timeline[1]).toMatchObject({ id: 'T2', from: 31, to: 120, name: '内门争锋' });
  expect(parseGrowthLadder('## 金手指\n- T1 · 看见残卷\n## 防线\n- 不许无敌')).toBeNull();
});

test.each([
  ['全部', ['*']],
  ['P1-P3、R2', ['P1', 'P2', 'P3', 'R2']],
  ['P3 至 P1', ['P1', 'P2', 'P3']],
  ['P1-Q3', ['P1', 'P2', 'P3']],
  ['P01，金丹', ['P01']],
  [undefined, []],
])('the stages in %j', (text, ids) => {
  expect(expandIds(text)).toEqual(ids);
});

const codes = (text: string, options = {}) =>
  validateLadder(parseGrowthLadder(text)!, options).map(({ level, code }) => `${level} ${code}`);
const POWER = '## 力量\n- P1 · 炼气 · 代价：寿 · 门槛：无\n- P2 · 筑基 · 限制：伤 · 突破：丹\n';
const TABLE = '## 阶段总表\n- T1 · 第001-030章 · 一\n- T2 · 第031-060章 · 二\n';
const PILLS = '## 资源\n- 丹 · 适用：通用 · 获取：买 · 稀缺：少\n';

test.each([
  ['a sound ladder', POWER + TABLE + PILLS, []],
  ['only a role', '## 角色\n- 林风', ['error no-timeline', 'error no-ladder']],
  ['stages that cost nothing', `${POWER.replace(/代价|限制/g, '能力')}${TABLE}${PILLS}`, ['error no-cost']],
  ['one stage without a cost', `${POWER.replace('限制', '能力')}${TABLE}${PILLS}`, ['warn stage-no-cost']],
  ['no gates', `${POWER.replace(/门槛|突破/g, '能力')}${TABLE}${PILLS}`, ['warn stage-no-gate']],
  [
    'broken numbering',
    `${POWER}- P2 · 重复 · 门槛：无\n- Q5 · 换了字母 · 门槛：无\n${TABLE}${PILLS}`,
    ['error dup-id', 'warn id-gap', 'warn id-prefix'],
  ],
  ['one stage', `${POWER}## 财富\n- W1 · 温饱\n${TABLE}${PILLS}`, ['warn few-stages']],
  ['ranges that overlap', POWER + TABLE.replace('031', '030') + PILLS, ['error range-overlap']],
  ['ranges with a gap', POWER + TABLE.replace('031', '032') + PILLS, ['warn range-gap']],
  ['a late start', POWER + TABLE.replace('001', '002') + PILLS, ['warn range-start']],
  [
    'a range that runs backwards',
    POWER + TABLE.replace('第031-060章', '第060-031章') + PILLS,
    ['error range-order', 'warn range-gap'],
  ],
  ['no resources', POWER + TABLE, ['warn no-resource']],
  [
    'resources that say little and serve a stage that is not there',
    `${POWER}${TABLE}## 资源\n- 丹 · 适用：P2、P9`,
    ['error res-stage-unknown', 'warn stage-no-resource', 'warn res-thin'],
  ],
  [
    'references to nothing',
    `${POWER}${TABLE}- T3 · 待定 · 三 · 力量：P8\n## 角色\n- 林风 · 终点：P9\n${PILLS}`,
    ['warn timeline-ref', 'warn role-ref'],
  ],
  ['the longest file', (POWER + TABLE + PILLS).padEnd(24_000), []],
  ['a file that is too long', (POWER + TABLE + PILLS).padEnd(24_001), ['warn too-long']],
])('the check of %s', (_, text, found) => {
  expect(codes(text)).toEqual(found);
});

test('the check knows the length of the book and the nodes of its anchor card', () => {
  const findings = validateLadder(ladder, { targetChapters: 100, anchorNodeIds: ['N1'] });
  const texts = findings.map(({ text }) => text);
  expect(texts).toContain('阶段总表里有章节范围超出了计划章数（100 章）');
  expect(texts).toContain('阶段 T2 对应的主线节点 N2 不在锚点卡里');
  const gap = parseGrowthLadder(POWER + TABLE.replace('031', '032') + PILLS)!;
  expect(validateLadder(gap)[0]?.text).toBe('阶段 T1 与 T2 之间有空档（第 31–31 章没有归属）');
});

test('other prompts get what fits', () => {
  expect(ladderBlock(ladder).split('\n')).toEqual([
    '## 本书成长阶梯（各轴的阶段与阶段总表；任何人物 / 势力 / 情节都不能越过它）',
    '阶段总表：',
    '- T1 第001-030章 初入宗门｜节点 N1｜力量 P1-P2 / 财富 W1｜对手 外门弟子',
    '- T2 第031-120章 内门争锋｜节点 N2｜力量 P2 / 地位 S2',
    '- T3 待定 远行',
    '力量·修炼境界：P1 炼气 → P2 筑基 → P3 金丹 → P4 元婴 → P5 化神 → P6 合体',
    '财富：W1 温饱 → W2 小康（币值锚：一两银子够一家吃一月）',
    '防线：',
    '- 不许跨大境界取胜',
    '- 突破必有代价',
    '角色：林风（主角）',
    '资源（适用阶段）：筑基丹(P1-P2)、灵石(通用)、金丹诀(P3)',
  ]);
  const short = ladderKbSummary(ladder, 50);
  expect(short.length).toBeLessThanOrEqual(50);
  expect(short).toContain('财富：');
  expect(short).not.toContain('力量·修炼境界');
});

const at = (positions: Record<string, string>, hold: readonly string[] = []): GrowthFacts => ({
  positions,
  breakthrough: null,
  resources: { ...NO_RESOURCES, hold },
});

test('settled chapters say where the protagonist stands; the stage table only where they do not', () => {
  expect(resolveStage(ladder, 20, [at({}, ['残卷']), at({ P: 'P3' }), at({ P: 'P1' })])).toMatchObject({
    positions: { P: 'P3', W: 'W1' },
    sources: { P: 'settle', W: 'timeline' },
    power: { cur: { id: 'P3' }, next: { id: 'P4' }, later: [{ id: 'P5' }, { id: 'P6' }] },
    others: [{ axis: 'wealth', cur: { id: 'W1' } }],
    resources: [{ name: '灵石' }, { name: '金丹诀' }],
    holdings: ['残卷'],
    endsAt: 30,
  });
  // A stage that the ladder does not know is not replaced by what was planned.
  expect(resolveStage(ladder, 20, [at({ P: 'P9' })])).toMatchObject({ positions: { W: 'W1' }, power: null });
  expect(resolveStage(ladder, 200)).toBeNull();
  expect(resolveStage(ladder, 200, [at({ P: 'P5' })])).toMatchObject({ beyondHorizon: true, endsAt: null });
  expect(resolveStage({ ...ladder, roles: [] }, 20)).toBeNull();
});

test("the book's figures follow a breakthrough whose summary does not say where it led", () => {
  const breakthrough = { from: 'P1', to: 'P2', foreshadowed: true, cost: '' };
  const newestFirst = [
    { chapter: 18, facts: null },
    { chapter: 15, facts: { ...at({}), breakthrough } },
    { chapter: 10, facts: at({ P: 'P1' }) },
  ];
  expect(growthState({ ladderText: '', ladder, card: null }, 20, newestFirst)).toMatchObject({
    stage: { id: 'P2' },
    basis: { kind: 'settle', chapter: 15 },
  });
});

test('a chapter is told the stage, and what comes next costs something', () => {
  const info = resolveStage(ladder, 20, [at({ P: 'P2' }, ['残卷', '玉佩'])])!;
  expect(stageBlock(info, ladder).split('\n').slice(1)).toEqual([
    '位置：力量 P2 筑基｜财富 W1 温饱',
    '下一次突破：P3 金丹——门槛：渡劫；代价：未写明（要突破必须有铺垫与代价）',
    '本阶段预计在第 30 章结束（阶段 T1）',
    '可用资源：筑基丹（获取：宗门大比；稀缺：三年一颗）｜灵石（获取：矿脉）',
    '对手档次：外门弟子',
    '金手指：能看见残卷',
    '持有：残卷、玉佩',
    '防线：不许跨大境界取胜；突破必有代价',
  ]);
  const tight = stageBlock(info, ladder, 70);
  expect(tight.length).toBeLessThanOrEqual(70);
  expect(tight).toContain('位置：');
});

test.each([
  [{}, []],
  [{ P: 'P2' }, ['P3']],
  [{ P: 'P3' }, ['P3', 'P4']],
])('with %j the stages %j lack detail', (positions, missing) => {
  expect(detailMissing(ladder, positions)).toEqual(missing);
});

test('a stage lacks detail, too, when its own resources do', () => {
  const thin: GrowthLadder = parseGrowthLadder(FILE.replace('稀缺：三年一颗', '备注：无'))!;
  expect(detailMissing(thin, {})).toEqual(['P1']);
});

test('upkeep is asked for only where it is due, and filling in stages is no review', () => {
  const state = { title: '夜雨', today: '2026-03-04', ladderVersion: 5, ladderAnchorVersion: 2 };
  const { review, detail } = growthActionPrompts({ ...state, anchorVersion: 3, detailMissing: ['P3', 'P4'] });
  expect(review).toContain('当前锚点卡版本：3\n当前阶梯版本与基于的锚点版本：版本 5，基于锚点版本 2');
  expect(detail).toContain('只补下面列出的阶段：P3、P4');
  expect(detail).toContain('更新时间改为 2026-03-04；锚点版本保持 2。');
  expect(growthActionPrompts({ ...state, anchorVersion: 2, detailMissing: [] })).toEqual({
    review: null,
    detail: null,
  });
});
