import { expect, test } from 'vitest';
import { fillCardTemplate, missingSections } from './card-sections';
import { type CanonEntry, cardFields, headingParts, parseCharacters, splitCards, tierOf } from './characters';
import { parseGrowthLadder } from './growth-ladder';

const entry = (id: string, content: string, fields: Partial<CanonEntry> = {}): CanonEntry => ({
  id,
  title: '人物卡',
  category: 'character',
  content,
  ...fields,
});

test.each([
  ['主角：林舟（少年剑客）', '林舟', '主角，少年剑客', 'lead'],
  ['**林舟**｜反派', '林舟', '反派', 'villain'],
  ['苏瑶——重要配角', '苏瑶', '重要配角', 'major'],
  ['苏瑶（师姐）：冷面', '苏瑶', '师姐', 'support'],
  ['大反派: 魔尊', '魔尊', '大反派', 'villain'],
  ['主角团', '主角团', '', 'support'],
])('the heading %s', (heading, name, role, tier) => {
  expect(headingParts(heading)).toEqual({ name, role });
  expect(tierOf(role)).toBe(tier);
});

test('an entry of several characters is cut where its card headings are', () => {
  const content = '## 主角\n\n### 林舟\n- 身份：弟子\n\n```\n### 不是人物\n```\n\n## 配角\n### 苏瑶\n冷面\n';
  const cards = splitCards(entry('several', content));
  expect(cards.map(({ heading }) => heading)).toEqual(['林舟', '苏瑶']);
  expect(cards[0]!.body).toBe('### 林舟\n- 身份：弟子\n\n```\n### 不是人物\n```');
  expect(content.slice(cards[0]!.end)).toMatch(/^## 配角/);
  expect(splitCards(entry('own', '## 身份\n弟子\n### 少年时', { title: '林舟' }))).toEqual([]);
});

test.each([
  ['### 林舟\n弟子\n## 说话方式\n慢\n### 苏瑶\n师姐', '### 林舟\n弟子\n## 说话方式\n慢'],
  ['## 林舟\n### 说话方式\n慢\n## 苏瑶\n师姐', '## 林舟\n### 说话方式\n慢'],
  ['### 林舟\n弟子\n### 苏瑶\n师姐\n\n## 身份\n（待补）', '### 林舟\n弟子'],
])('a section in an entry of several stays with the card above it: %j', (content, first) => {
  const cards = splitCards(entry('several', content));
  expect(cards.map(({ heading }) => heading)).toEqual(['林舟', '苏瑶']);
  expect(cards[0]!.body).toBe(first);
});

test.each([
  ['主角的师父', 'support'],
  ['女主角的仇人，药商', 'support'],
  ['辅佐主角', 'support'],
  ['师姐，暗恋男主角', 'support'],
  ['药商，男主角', 'lead'],
  ['腹黑男主', 'lead'],
  ['女主之一', 'lead'],
  ['主角｜少年', 'lead'],
])('%s is %s', (role, tier) => {
  expect(tierOf(role)).toBe(tier);
});

test('the tier that the author chose outweighs a word in the role', () => {
  const tierWith = (tags: readonly string[]) =>
    parseCharacters([entry('own', '## 身份\n反派的女儿', { title: '苏瑶', tags })], null).characters[0]!.tier;
  expect([tierWith(['重要配角']), tierWith(['常来'])]).toEqual(['major', 'villain']);
});

test('a slice says what its lines say, a whole entry what its sections say', () => {
  const body = '### 主角：林舟\n- **身份**：外门弟子\n* 底线: 不欺弱\n这一行没有冒号\n-  想要什么 ：';
  expect(cardFields(body, false)).toEqual([
    { label: '身份', text: '外门弟子' },
    { label: '底线', text: '不欺弱' },
  ]);
  expect(cardFields('## 身份\n外门\n弟子\n## 底线\n', true)).toEqual([{ label: '身份', text: '外门 弟子' }]);
});

test('a character in several places is one card, and the planned one wins', () => {
  const ladder = parseGrowthLadder(
    ['## 角色', '- 林舟 · 定位：主角 · 起点：杂役', '- 魔尊 · 定位：反派 · 动机：复仇'].join('\n'),
  );
  const { characters, unparsed } = parseCharacters(
    [
      entry('own', '## 身份\n江湖人称小林\n', { title: '林舟', aliases: ['小林', '林师弟'] }),
      entry('several', '### 人物表\n### 林师弟\n- 底线：不欺弱\n### 苏瑶（重要配角）', {
        sourceKind: 'wizard',
      }),
      entry('crowd', '## 群体\n矿工', { title: '矿工', tags: ['群像'] }),
      entry('bare', '只有一段话'),
      entry('off', '', { title: '弃用', enabled: false }),
      entry('town', '', { title: '青石镇', category: 'world' }),
    ],
    ladder,
  );
  expect(characters.map(({ name, tier, key }) => [name, tier, key])).toEqual([
    ['林师弟', 'lead', 'entry:several:1'],
    ['苏瑶', 'major', 'entry:several:2'],
    ['魔尊', 'villain', 'ladder:魔尊'],
    ['矿工', 'group', 'entry:crowd:0'],
  ]);
  expect(characters[0]).toMatchObject({
    // The other card's name is kept: chapters may know him by it.
    aliases: ['林舟', '小林'],
    roleText: '江湖人称小林',
    fields: [{ label: '底线', text: '不欺弱' }],
    source: { kind: 'entry', entryId: 'several', multi: true },
  });
  expect(characters[2]!.fields).toEqual([{ label: '动机', text: '复仇' }]);
  expect(unparsed).toEqual([{ entryId: 'bare', entryTitle: '人物卡' }]);
});

test('a card template adds what is missing and keeps what is written', () => {
  const filled = fillCardTemplate('## 群体\n矿工\n', true);
  expect(filled).toMatch(
    /^## 群体\n矿工\n\n## 利益与立场\n（待补）\n\n## 分歧（至少三种不同反应）\n- 一部分人：（待补）\n/,
  );
  expect(missingSections(filled, true)).toEqual([]);
  expect(fillCardTemplate(filled, true)).toBe(filled);
  expect(fillCardTemplate('', false).match(/（待补）/g)).toHaveLength(9);
});
