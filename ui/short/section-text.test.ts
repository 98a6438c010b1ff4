import { expect, test } from 'vitest';
import { renderManuscript, storyBody } from './section-text';

const card = { title: '渡船', intro: ['雨夜。', '有人来。'] };
const sections = [
  { n: 1, title: '雨', text: '雨下了一夜。' },
  { n: 2, title: '渡口', text: '渡口没有人。' },
];
const manuscript = renderManuscript(card.title, sections, card.intro);

test('the story alone is what its author has made of the manuscript', () => {
  const body = '雨下了一夜。\n\n渡口没有人。';
  expect(storyBody({ card, sections, manuscript: null })).toBe(body);
  expect(storyBody({ card, sections, manuscript })).toBe(body);
  const polished = manuscript.replace('没有人', '空无一人');
  expect(storyBody({ card, sections, manuscript: polished })).toBe('雨下了一夜。\n\n渡口空无一人。');
});
