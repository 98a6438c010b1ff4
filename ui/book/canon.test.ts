import { expect, test } from 'vitest';
import { parseCanon } from './canon';
import type { CanonEntry } from './characters';
import { mergeOutlines, parseOutline } from './outline';
import { parseSegmentPlan } from './segment-plans';

const entry = (category: string, title: string, content: string): CanonEntry => ({
  id: title,
  title,
  category,
  content,
});

test('what chapters added to the world stands apart from the setting', () => {
  const { world, updates } = parseCanon(
    [
      entry('glossary', '灵石', '通货'),
      entry(
        'world',
        '青石镇',
        '开头\n## 地理\n依山\n\n## 空的\n## 历史\n三百年\n\n---\n\n**第 12 章**：镇子被毁\n\n---\n\n**第13章**: 重建',
      ),
      entry('world', '只有更新', '**第 2 章**：一'),
    ],
    null,
  );
  expect(world.map(({ key, title, text }) => [key, title, text])).toEqual([
    ['青石镇:0', '地理', '依山'],
    ['青石镇:2', '历史', '三百年'],
    ['灵石:0', '灵石', '通货'],
  ]);
  expect(updates.map(({ entryId, chapter, text }) => [entryId, chapter, text])).toEqual([
    ['青石镇', 12, '镇子被毁'],
    ['青石镇', 13, '重建'],
    ['只有更新', 2, '一'],
  ]);
});

test('acts and turning points', () => {
  const { acts, turns } = parseOutline([
    entry(
      'outline',
      '主线大纲',
      '## 第一幕（第1-30章）\n入宗\n### 细节\n夺丹\n## 第二幕\n下山\n## 关键转折\n说明\n1. 师尊失踪\n- **身世**揭晓\n**城破**\n---\n',
    ),
  ]);
  expect(acts).toEqual([
    { title: '第一幕（第1-30章）', text: '入宗\n### 细节\n夺丹', from: 1, to: 30 },
    { title: '第二幕', text: '下山', from: null, to: null },
  ]);
  expect(turns).toEqual(['师尊失踪', '身世揭晓', '城破']);
});

test.each([
  ['- 第一卷 入宗：第1-30章，夺丹', { title: '第一卷 入宗', text: '第1-30章，夺丹', from: 1, to: 30 }],
  ['- 第一卷（1-30章）', { title: '第一卷', text: '1-30章', from: 1, to: 30 }],
  ['* 第一卷（1-30章）：夺丹（上）', { title: '第一卷', text: '（1-30章）：夺丹（上）', from: 1, to: 30 }],
  ['### 第一卷\n第 1 至 30 章', { title: '第一卷', text: '第 1 至 30 章', from: 1, to: 30 }],
  [
    '| 卷 | 名 | 章 | 事 |\n|---|---|---|---|\n| 一 | 入宗 | 1-30 | 夺丹 | 下山 |',
    { title: '第一卷 · 入宗', text: '夺丹 · 下山', from: 1, to: 30 },
  ],
])('a volume written as %s', (text, volume) => {
  expect(parseOutline([entry('chapter', '分卷分章', `## 卷纲\n${text}`)]).volumes).toEqual([volume]);
});

test('one outline for each chapter: a segment plan before a table before a list', () => {
  const { chapterOutlines } = parseOutline([
    entry(
      'chapter',
      '分卷分章',
      '## 章纲（每章一行）\n- 第5章：旧的\n- **第6章** 入宗／拜师/少年拜入山门\n第7章、下山\n\n| 章 | 题 | 事 |\n| :--- | --- | --- |\n| 第5章 | 夺丹 | 遇险 |\n',
    ),
  ]);
  expect(chapterOutlines).toEqual([
    { ch: 5, title: '夺丹', text: '遇险', source: 'step7' },
    { ch: 6, title: '入宗／拜师', text: '少年拜入山门', source: 'step7' },
    { ch: 7, title: '下山', text: '', source: 'step7' },
  ]);
  const segment = (text: string) => parseSegmentPlan({ path: '', from: 1, to: 30 }, text);
  const merged = mergeOutlines(chapterOutlines, [
    segment('- 第6章：一\n- 第4章：二'),
    segment('- 第6章：三'),
  ]);
  expect(merged.map(({ ch, title, text }) => [ch, title, text])).toEqual([
    [4, '', '二'],
    [5, '夺丹', '遇险'],
    [6, '', '三'],
    [7, '下山', ''],
  ]);
});
