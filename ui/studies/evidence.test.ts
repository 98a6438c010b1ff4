import { expect, test } from 'vitest';
import { buildEvidencePack, pickEvenly, renderEvidence, suggestCharacters } from './evidence';

const section = (title: string, ...lines: string[]) => ({ title, text: lines.join('\r\n') });
const channelOf = (...lines: string[]) => {
  const { items } = buildEvidencePack([section('一', ...lines)], '林远');
  return items.map(({ channel, text }) => [channel, text]);
};

test.each([
  ['a name, a verb and a quotation', ['林远低声说道：“今晚就走，别等了。”'], 'speech'],
  ['a quotation, then its speaker', ['“今晚就走，别等了。”林远合上窗，答。'], 'speech'],
  ['named by somebody else', ['阿满压低声音：“你可别惹林远那个人。”'], 'others'],
  ['a thought', ['林远看着灯，暗想这件事不能再拖。'], 'inner'],
  ['an act', ['林远把信折好塞进灶膛，转身出门。'], 'action'],
  ['an unclosed quotation names nobody', ['“他走了，船家指着林远刚才坐过的椅子。'], 'action'],
])('a paragraph is sorted: %s', (_, lines, channel) => {
  expect(channelOf(...lines)).toEqual([[channel, lines[0]]]);
});

test('a long paragraph is sorted by what it says of the character', () => {
  const others = '船家心里一沉，雨更大了。'.repeat(30);
  const [[channel, text] = []] = channelOf(`${others}“走吧。”林远说完推开了门。${others}`);
  expect([channel, text?.slice(0, 14), text?.length]).toEqual(['speech', '“走吧。”林远说完推开了门。', 281]);
});

test('a line that ends in a colon takes along what is said in the next', () => {
  expect(channelOf('林远忽然站了起来：', '“都别动，外面有人。”')).toEqual([
    ['speech', '林远忽然站了起来：“都别动，外面有人。”'],
  ]);
});

test('aliases count too, short paragraphs are mentions without evidence, and order follows the book', () => {
  const book = [
    section('一', '林远来了。', '那少年推开门，雨水顺着林远的袖口往下滴。'),
    section('二', '没有人提起他，江上起了雾，船也停了。'),
    section('三', '远哥把灯放在桌上，一句话也没有多说。', '林远说：“坐吧，茶还是热的。”'),
  ];
  const pack = buildEvidencePack(book, '林远', ['远哥', '远']);
  expect(pack).toMatchObject({
    mentions: 4,
    chaptersHit: 2,
    chaptersTotal: 3,
    firstChapter: '一',
    lastChapter: '三',
    hotChapters: [
      { label: '一', count: 2 },
      { label: '三', count: 2 },
    ],
  });
  expect(pack.items.map(({ chapter, channel }) => chapter + channel)).toEqual([
    '一action',
    '三speech',
    '三action',
  ]);
  expect(renderEvidence(pack)).toBe(renderEvidence(buildEvidencePack(book, '林远', ['远哥', '远'])));
  expect(renderEvidence(pack)).toContain('- 研究对象：林远（别称：远哥、远）\n- 全书提及 4 次');
});

test('the budget holds: long items give way to short ones, and the whole book is covered', () => {
  const book = Array.from({ length: 200 }, (_, at) =>
    section(`第${at + 1}章`, `林远走过第${at + 1}座桥，${'没有回头，'.repeat(at % 7 ? 2 : 60)}`),
  );
  const pack = buildEvidencePack(book, '林远', [], 2_000);
  expect(pack.usedChars).toBeLessThanOrEqual(2_000);
  expect(pack.usedChars).toBeGreaterThan(1_800);
  const chapters = pack.items.map(({ chapter }) => Number(chapter.slice(1, -1)));
  expect(chapters).toEqual([...chapters].sort((a, b) => a - b));
  expect(chapters.at(-1)).toBeGreaterThan(150);
  expect(Math.max(...pack.items.map(({ text }) => text.length))).toBeLessThanOrEqual(281);
});

test.each([
  ['林', []],
  ['无名氏', ['x']],
])('nothing is found of %s', (name, aliases) => {
  const pack = buildEvidencePack([section('一', '林远来了，雨还没有停。')], name, aliases);
  expect(pack).toMatchObject({ name, aliases, mentions: 0, chaptersTotal: 1, items: [], usedChars: 0 });
});

test('an even pick has both ends', () => {
  const list = [...Array(10).keys()];
  expect([0, 1, 3, 4, 10, 99].map((k) => pickEvenly(list, k).join(''))).toEqual([
    ...['', '0', '059', '0369', '0123456789', '0123456789'],
  ]);
});

test('characters are suggested by how often and how variously they are named', () => {
  const lines = Array.from({ length: 30 }, (_, at) => {
    const char = String.fromCodePoint(0x4e00 + at * 37);
    return `${char}沈青崖${char}推门。天地玄黄阁里灯火未熄。`;
  });
  const names = suggestCharacters([section('一', ...lines)]).map(({ name }) => name);
  expect(names).toContain('沈青崖');
  expect(names.join()).not.toMatch(/天地玄/);
});
