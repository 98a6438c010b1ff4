import { expect, test } from 'vitest';
import type { DesktopTaskClaim } from '../../../common/records/task';
import { buildJobTaskPrompt, buildTaskPrompt, clipTaskPrompt, taskChatTitle } from './task-prompts';
import { costText, signatureOf, trafficText } from './task-result';

type Given = Partial<Omit<DesktopTaskClaim, 'annotation'>> & Partial<DesktopTaskClaim['annotation']>;

const claimOf = ({ replies, skills, ...annotation }: Given): DesktopTaskClaim => ({
  shortId: 'TK-1',
  filePath: '一.md',
  replies,
  skills,
  annotation: { id: 'a', shortId: 'AN-1', body: ' 改短 ', startLine: 3, endLine: 4, ...annotation },
});
const NOTE = /原位置已找不到/;
const QUOTE = '批注选中的原文：\n```\n原文\n```';

test.each<[string, Given, (string | RegExp)[], (string | RegExp)[]]>([
  ['lines', { quote: '原文' }, ['## 批注要求\n改短\n', '文件：一.md\n行：3-4', QUOTE], [NOTE, '整个文件']],
  ['the whole file', { startLine: 0, quote: '原文' }, ['范围：整个文件'], ['行：', '原文']],
  ['a text that moved', { anchorStatus: 'orphaned', quote: '原文' }, [NOTE, QUOTE], []],
  ['a text that moved, unquoted', { anchorStatus: 'orphaned' }, [NOTE], ['批注选中的原文']],
  [
    'an earlier talk',
    {
      replies: [
        { authorKind: 'agent', body: ` ${'长'.repeat(2_001)}`, createdAt: '' },
        { authorKind: 'human', body: '  ', createdAt: '' },
        { authorKind: 'bot', body: '已重试', createdAt: '' },
      ],
    },
    [`- 助手：${'长'.repeat(2_000)}\n- 系统：已重试\n请以用户最新的要求为准。`],
    ['- 用户'],
  ],
  ['a blank talk', { replies: [{ authorKind: 'human', body: ' ', createdAt: '' }] }, [], ['此前的对话']],
  [
    'skills',
    {
      skills: [
        { key: 'pace', name: '节奏', description: '说明', body: ' 正文 ' },
        { key: 'none', name: '空' },
      ],
    },
    [/## 用户点名的 Skill.*\n\n### @pace（节奏）\n说明\n\n正文\nSkill 是/],
    ['@none'],
  ],
  ['skills without a text', { skills: [{ key: 'none', name: '空', body: ' ' }] }, [], ['Skill']],
])('the prompt of a task tells of %s', (_, given, has, lacks) => {
  const prompt = buildTaskPrompt(claimOf(given));
  for (const part of has) expect(prompt).toMatch(part);
  for (const part of lacks) expect(prompt).not.toMatch(part);
});

test('a job that answers in JSON writes no file', () => {
  const radar = { v: 1, kind: 'short-radar' } as never;
  expect(buildJobTaskPrompt(claimOf({}), radar, ' 找选题 ')).toMatch(/不要写文件。\n\n---\n\n找选题$/);
});

test('the stored copy of a prompt, and the title of its chat, have their limits', () => {
  const full = '字'.repeat(60_000);
  expect(clipTaskPrompt(full)).toBe(full);
  expect(clipTaskPrompt(`${full}多`)).toBe(`${full}\n…（提示词太长，后面的内容省略）`);
  expect(taskChatTitle(undefined, 'A'.repeat(99))).toHaveLength(80);
  expect(taskChatTitle('radar', 'A-1')).toBe('自动扫描 · 选题雷达 · A-1');
  expect(taskChatTitle('radar-manual', 'A-1')).toBe('手机下发 · 选题雷达 · A-1');
});

test('the signature names the model and the price', () => {
  const at = new Date(2026, 0, 2, 3, 4);
  expect(signatureOf('栖墨云端 · 写手', at, { trafficBytes: 400, costCny: 0.005, approximate: true })).toBe(
    '—— 云端助手-写手 - 2026-01-02 03:04，消耗 1 KB 流量、0.0050 积分（近似）',
  );
  expect(signatureOf('写手', at, null)).toBe('—— 云端助手-写手 - 2026-01-02 03:04');
  expect([0, 999_999, 2_500_000].map(trafficText)).toEqual(['0 MB', '1000 KB', '2.5 MB']);
  expect([0, 0.01, 1.239].map(costText)).toEqual(['0', '0.01', '1.24']);
});
