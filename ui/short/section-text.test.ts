import { expect, test } from 'vitest';
import { hashText } from '../oneclick/job-run';
import { createRun } from './run-model';
import { renderManuscript, storyBody } from './section-text';

const card = { title: '渡船', intro: ['雨夜。', '有人来。'] };
const sections = [
  { n: 1, title: '雨', text: '雨下了一夜。' },
  { n: 2, title: '渡口', text: '渡口没有人。' },
];
const manuscript = renderManuscript(card.title, sections, card.intro);

const run = createRun({ workspaceId: 'w', title: '渡船', idea: '船', targetWords: 6000 }, 1);
const assembled = {
  jobs: run.jobs.map((job) => (job.id === 'assemble' ? { ...job, leftHash: hashText(manuscript) } : job)),
};

test('the story alone is what its author has made of the manuscript, or of its sections', () => {
  const body = '雨下了一夜。\n\n渡口没有人。';
  expect(storyBody({ card, sections, manuscript: null }, run)).toBe(body);
  expect(storyBody({ card, sections, manuscript }, run)).toBe(body);
  const polished = manuscript.replace('没有人', '空无一人');
  expect(storyBody({ card, sections, manuscript: polished }, run)).toBe('雨下了一夜。\n\n渡口空无一人。');
  expect(storyBody({ card, sections, manuscript: polished }, assembled)).toContain('空无一人');
  const [first, second] = sections;
  const changed = [first!, { ...second!, text: '渡口来了人。' }];
  expect(storyBody({ card, sections: changed, manuscript }, assembled)).toBe('雨下了一夜。\n\n渡口来了人。');
});
