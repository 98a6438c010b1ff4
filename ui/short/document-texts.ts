/** The topic candidates and the creation card as an author reads them. */

import type { ShortCandidate, ShortCard, ShortSeed } from './documents';

const each = (label: string, items: readonly string[]) => items.map((item) => `- ${label}：${item}`);
const unless = (label: string, text: string) => (text ? [`- ${label}：${text}`] : []);

const candidateLines = (candidate: ShortCandidate, at: number): string[] => [
  `## ${at + 1}. 《${candidate.title}》（${candidate.genreName || '不限题材'}）`,
  `- 一句话：${candidate.logline}`,
  `- 情绪：${candidate.emotion}`,
  ...unless('读者', candidate.audience),
  `- 为什么值得写：${candidate.whyHot}`,
  ...each('需求依据', candidate.demandEvidence),
  ...each('对标', candidate.benchmarks),
  ...unless('开篇钩子', candidate.hook),
  ...unless('反转与埋线', candidate.twist),
  ...each('风险', candidate.risks),
  ...each('可投', candidate.opportunities),
  '- 备选书名：',
  ...candidate.titleCandidates.map((title) => `  - ${title}`),
  '- 故事想法：',
  `  ${candidate.idea}`,
  '',
];

export function seedToMarkdown({ signals, honesty, candidates }: ShortSeed): string {
  const trends = signals.map(({ kind, trend, evidence, source }) =>
    [`- ${kind && `【${kind}】`}${trend}`, evidence && `：${evidence}`, `（来源：${source || '未标'}）`].join(
      '',
    ),
  );
  return [
    '# 选题候选',
    ...(trends.length > 0 ? ['', '## 调研到的趋势', ...trends] : []),
    ...(honesty.length > 0 ? ['', `> 调研边界：${honesty.join('；')}`] : []),
    '',
    ...candidates.flatMap(candidateLines),
  ].join('\n');
}

export const cardToMarkdown = (card: ShortCard): string =>
  [
    `# 创作卡 · ${card.title}`,
    '',
    `- 一句话：${card.logline}`,
    `- 核心情绪：${card.coreEmotion}`,
    '',
    '## 备选书名',
    ...card.titleCandidates.map((title) => `- ${title}`),
    '',
    '## 简介',
    ...card.intro.map((sentence, at) => `${at + 1}. ${sentence}`),
    '',
    '## 人物',
    ...card.characters.map(
      ({ name, role, want, secret }) =>
        `- **${name}**（${role}）：想要 ${want}${secret ? `；秘密：${secret}` : ''}`,
    ),
    '',
    '## 分节',
    ...card.sections.flatMap(({ n, title, beat, hook }) => [
      `### 第 ${n} 节 · ${title}`,
      `- 这一节：${beat}`,
      `- 节末钩子：${hook}`,
      '',
    ]),
    '## 反转',
    card.twist,
    '',
    '## 结局',
    card.ending,
    '',
  ].join('\n');
