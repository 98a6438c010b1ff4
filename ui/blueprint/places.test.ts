// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { saveBookProfile } from '../book/book-profile';
import { PLACE_KEY, useBlueprintDrawer } from './drawer-store';
import { normalizeLines } from './field-texts';
import {
  INSPIRE_KEY,
  type InspireDraft,
  loadDraft,
  loadNotesDraft,
  NOTES_KEY,
  shownIdeas,
  storyOf,
} from './start-drafts';

beforeEach(() => localStorage.clear());

const drawer = () => useBlueprintDrawer.getState();

test.each([
  [undefined, 100],
  [300, 60],
  [1, 1],
  [9999, 1000],
])('a book of %s chapters begins with %i 万字', (targetChapters, wanChars) => {
  saveBookProfile('书', { targetChapters });
  drawer().show('书');
  expect(drawer().place).toEqual({ step: 'launch', start: null, wanChars });
  expect(localStorage.getItem(PLACE_KEY('书'))).toBeNull();
});

test('each book comes back to its own step', () => {
  drawer().show('甲');
  drawer().go({ step: 'edit', start: 'notes' });
  drawer().show(null);
  drawer().go({ wanChars: 30 });
  drawer().pick('乙');
  expect(drawer().place.step).toBe('launch');
  drawer().pick('甲');
  expect(drawer().place).toEqual({ step: 'edit', start: 'notes', wanChars: 100 });
});

test.each(['{', '{"step":"edit","start":"notes","wanChars":0}', '{"step":"end","start":null,"wanChars":9}'])(
  'the place %s is no place',
  (stored) => {
    localStorage.setItem(PLACE_KEY('书'), stored);
    drawer().show('书');
    expect(drawer().place.step).toBe('launch');
  },
);

const CARD = { title: '夜雨', oneLine: '渡口', hook: '船' };
const DRAFT: InspireDraft = {
  channel: '女频',
  genre: '悬疑',
  tags: [],
  cards: [CARD],
  selected: '',
  custom: '',
};

test('a stored draft is taken whole or not at all', () => {
  saveBookProfile('书', { genre: '悬疑' });
  const store = (draft: object) => localStorage.setItem(INSPIRE_KEY('书'), JSON.stringify(draft));
  store(DRAFT);
  expect(loadDraft('书')).toEqual(DRAFT);
  store({ ...DRAFT, tags: Array(11).fill('雨') });
  expect(loadDraft('书')).toMatchObject({ genre: '悬疑', cards: [] });
  store({ ...DRAFT, cards: [{ ...CARD, title: '雨'.repeat(21) }] });
  expect(loadDraft('书', { ...DRAFT, custom: '在手里的' }).custom).toBe('在手里的');
  localStorage.setItem(
    NOTES_KEY('书'),
    JSON.stringify({ text: '笔记', genre: '', channel: '其他', extra: '' }),
  );
  expect(loadNotesDraft('书')).toEqual({ text: '', genre: '悬疑', channel: '', extra: '' });
});

test.each([
  ['preset:a:1', '预设'],
  ['preset:b', ''],
  ['card:0', '夜雨：渡口。船'],
  ['card:1', ''],
  ['card:', ''],
  ['', ''],
])('the story of %j', (selected, story) =>
  expect(storyOf({ ...DRAFT, selected }, [{ id: 'a:1', text: '预设' }])).toBe(story),
);

test('an own story has ten characters at least', () => {
  const own = (custom: string) => storyOf({ ...DRAFT, selected: 'custom', custom }, []);
  expect([own(` ${'雨'.repeat(9)} `), own('雨'.repeat(10))]).toEqual(['', '雨'.repeat(10)]);
});

test('the assistant is told of twelve ideas, the ready-made ones first', () => {
  const presets = Array.from({ length: 11 }, () => ({ text: '𠮷'.repeat(70) }));
  const ideas = shownIdeas({ ...DRAFT, cards: [CARD, CARD] }, presets);
  expect([ideas.length, ideas[0], ideas[11]]).toEqual([12, '𠮷'.repeat(60), '渡口']);
});

test('blank lines of a list are not entries', () => {
  expect(normalizeLines('villains', ['船主', ' ', ''])).toEqual(['船主']);
  expect(normalizeLines('hooks', { loop: '', opening: '', expect: ['', '父亲'] })).toMatchObject({
    expect: ['父亲'],
  });
});
