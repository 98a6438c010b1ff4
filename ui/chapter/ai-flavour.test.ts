import { expect, test } from 'vitest';
import { buildAiAuditMarkdown, runAiAudit } from './ai-flavour';

const clean = Array.from({ length: 40 }, (_, at) =>
  String.fromCharCode(
    ...Array.from({ length: at % 3 === 0 ? 40 : 5 }, (_, i) => 0x4e00 + ((at * 331 + i * 7919) % 20_000)),
  ),
)
  .map((line) => `${line}。`)
  .join('\n');
const at = new Date(2026, 0, 2, 3, 4).getTime();

test('a report names what comes most often and the chapters that need it most', async () => {
  const report = await runAiAudit(
    [
      { ch: 12, fileName: '第12章.md', text: '# 第12章\n雨——停了。他说：「先说结论。」' },
      { ch: 3, fileName: '第3章.md', text: `# 第3章\n${clean}` },
      { ch: 4, fileName: '第4章.md', text: '# 第4章\n雨——又下。' },
    ],
    at,
  );
  expect(report.chapters.map(({ ch, score }) => [ch, score])).toEqual([
    [3, 0],
    [4, 4],
    [12, 5],
  ]);
  expect(report.worst).toEqual([
    { ch: 12, fileName: '第12章.md', n: 3 },
    { ch: 4, fileName: '第4章.md', n: 2 },
  ]);
  expect(report.top[0]).toEqual({ title: '正文几乎是空的', n: 2, severity: 'bad' });
  const text = buildAiAuditMarkdown(report, '夜雨');
  expect(text.split('\n').slice(0, 5)).toEqual([
    '# AI 味检测报告 · 《夜雨》',
    '',
    '- 检测时间：2026-01-02 03:04',
    expect.stringMatching(/^- 范围：第 3–12 章，共 3 章、约 [\d,]+ 字$/),
    '- 发现 5 条：严重 2 · 注意 3 · 提示 0',
  ]);
  expect(text).toMatch(/## 第003章 第3章\.md（约 \d+ 字 · 干净）\n\n## 第004章/);
  expect(text).toContain('- **[注意]** 叙述里用了破折号（1 处）——叙述里不用破折号');
});

test('a run without a finding has no lists of them', async () => {
  const text = buildAiAuditMarkdown(await runAiAudit([], at), '夜雨');
  expect(text).toContain('- 范围：第 0–0 章，共 0 章、约 0 字');
  expect(text).not.toContain('##');
});
