/** Results of the studies of reference books and of the topic radar, which say nothing when their lists are empty. */

const SAMPLE = '示例内容';

const STYLE_RESULT = {
  mode: 'JSON',
  拆解结果: { 总体感觉: SAMPLE, 单章骨架: SAMPLE },
  必须避免: [SAMPLE],
  可安全借鉴: [SAMPLE],
  调用提示词: { 一键调用总提示词: SAMPLE },
  句式种子库: { 开场冲突句: [SAMPLE], 结尾钩子句: [SAMPLE] },
  原创方向建议: [{ 书名方向: SAMPLE, 核心设定: SAMPLE }],
};

/** A form with sample values: one row in every list, the first of several choices. */
function filled(value: unknown): unknown {
  if (Array.isArray(value)) return value.slice(0, 1).map(filled);
  if (value !== null && typeof value === 'object') {
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, filled(inner)]));
  }
  if (typeof value !== 'string') return value;
  if (/^true 或 false/.test(value)) return false;
  const choice = /^([^|\s]{1,3})\|/.exec(value)?.[1];
  return choice ?? (/^\d{4}-\d\d-\d\d$/.test(value) ? value : SAMPLE);
}

/** The form between two headings, with a quotation that really stands in the first source. */
function structureResult(prompt: string): unknown {
  const form = JSON.parse(/## 输出 JSON\s+([\s\S]*?)\n+## 所选本机来源/.exec(prompt)![1]!);
  const source = /### 来源编号 \d+ · [^\n]*\n([\s\S]*?)(?=\n+### 来源编号|\n+## 唯一写入任务)/.exec(prompt);
  const lines = source?.[1]?.split('\n').map((line) => line.trim()) ?? [];
  form.units[0].citations[0].quote = (lines.filter(Boolean).at(-1) ?? '').slice(0, 20);
  return form;
}

/** The result that the prompt of a study asks for; nothing for any other prompt. */
export function sampleStudy(prompt: string): unknown {
  if (prompt.startsWith('# 结构与情绪研究：')) return structureResult(prompt);
  if (/^# 任务：[^\n]* · 文风蒸馏\n/.test(prompt)) return STYLE_RESULT;
  if (!/^# 任务：(?:选题雷达|[^\n]*·角色研究——)/.test(prompt)) return undefined;
  const form = /```json\s*\n([\s\S]*?)```/.exec(prompt)?.[1];
  return form && filled(JSON.parse(form));
}
