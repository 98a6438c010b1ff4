import { expect, test } from 'vitest';
import { parseAnchorCard } from '../book/anchor-card';
import {
  anchorCardFormat,
  authorSynopsisFile,
  buildSynopsisAnchorPrompt,
  oneClickStepHint,
} from './synopsis-prompts';

const prompt = (input: Partial<Parameters<typeof buildSynopsisAnchorPrompt>[0]> = {}) =>
  buildSynopsisAnchorPrompt({
    title: '夜雨',
    synopsis: '少年捡到残卷。',
    exists: false,
    today: '2026-01-02',
    ...input,
  });

test('the synopsis is kept word for word', () => {
  expect(authorSynopsisFile({ title: '夜雨', today: '2026-01-02', synopsis: ' 第一段\n\n第二段 \n' })).toBe(
    '# 作者简介（原文）\n- 书名：夜雨\n- 记录时间：2026-01-02\n\n第一段\n\n第二段\n',
  );
});

test.each([
  [400, false],
  [401, true],
])('a synopsis of %i characters is cut in the card: %s; the prompt has all of it', (length, isCut) => {
  const synopsis = '雨'.repeat(length);
  const text = prompt({ synopsis: ` ${synopsis} ` });
  expect(text).toContain(`\n\`\`\`\n${synopsis}\n\`\`\`\n`);
  expect(text.includes('不润色；原文超过 400 字，这里取前 400 字')).toBe(isCut);
});

test('a card that exists is revised, within the length of the book and the wishes of its author', () => {
  const text = prompt({ exists: true, targetChapters: 200, extra: '结局别锁死' });
  expect(text).toContain('修订《夜雨》的锚点卡');
  expect(text).toMatch(/已存在：先读它[^\n]+\n\n## 要求\n/);
  expect(text).toContain('（半程规划）（全书计划 200 章，范围不得超过它）。\n');
  expect(text).toContain('不改动其他文件。\n\n## 作者的额外要求\n结局别锁死\n\n## 格式');
  expect(text).toContain('- 版本：原版本 + 1\n');
  expect(prompt()).toContain('不改动其他文件。\n\n## 格式');
});

test('a wording of the book replaces the task; what it leaves out stays out', () => {
  const text = prompt({ variantBody: '整理《{{title}}》{{targetChaptersNote}}' });
  expect(text).toMatch(/^整理《夜雨》\n\n## 格式/);
  expect(text).not.toContain('残卷');
  expect(text.endsWith('写完只回复一句：「已写入 立项规划/锚点卡.md」。')).toBe(true);
  expect(prompt({ variantBody: ' ' })).toBe(prompt());
});

test('the layout that the assistant copies is one that the card is read from', () => {
  const [, ...card] = anchorCardFormat({ exists: false, today: '2026-01-02' });
  expect(parseAnchorCard(card.join('\n'))).toMatchObject({
    version: 1,
    updatedAt: '2026-01-02',
    nodes: [
      { id: 'N1', from: 1, to: 30 },
      { id: 'N2', from: 31, to: 80 },
      { id: 'N3', from: null },
    ],
  });
});

test('only plan steps have a one-click rule', () => {
  expect(oneClickStepHint('position')).toMatch(/^\n## 一键成书模式的要求\n作者已经给了简介/);
  expect(['anchor', 'ladder', 'toString'].map(oneClickStepHint)).toEqual(['', '', '']);
});
