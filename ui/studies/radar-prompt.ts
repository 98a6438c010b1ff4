/** What the assistant is asked when it looks for topics. */

import { head } from '../../common/text';
import { JSON_INTO_FILE } from '../book/agent-json';
import { DEFAULT_RADAR_INPUT, type RadarInput, todayStr } from './radar';

const MOST_MATERIAL = 12_000;
const LEAST_TOPICS = 3;
const MOST_TOPICS = 8;

function topicsWanted(count: number): number {
  const wanted = Math.round(Number(count)) || DEFAULT_RADAR_INPUT.count;
  return Math.min(MOST_TOPICS, Math.max(LEAST_TOPICS, wanted));
}

function preferencesOf(input: RadarInput): string[] {
  const unless = (value: string, none: string) => (value.trim() === none ? '' : value);
  const lines = [
    ['目标平台', unless(input.platform, DEFAULT_RADAR_INPUT.platform)],
    ['频道', unless(input.channel, DEFAULT_RADAR_INPUT.channel)],
    ['想写的方向 / 偏好题材', input.genres],
    ['目标读者', input.readers],
    ['篇幅与更新节奏', input.length],
    ['红线（不想写 / 不能写）', input.avoid],
    ['已有灵感', input.ideas],
  ] as const;
  return lines.flatMap(([label, value]) => (value.trim() ? `- ${label}：${value.trim()}` : []));
}

function materialOf({ material }: RadarInput): string {
  const text = material.trim();
  if (text.length <= MOST_MATERIAL) return text || '（没有）';
  return `${head(text, MOST_MATERIAL)}\n（……材料过长，已截取前 ${MOST_MATERIAL} 字……）`;
}

const researchBy = (allowWeb: boolean, today: string): string =>
  allowWeb
    ? `作者允许联网检索。如果你有网页搜索或抓取工具，请查看目标平台近期的榜单、分类热榜和读者讨论，至少找到 3 个不同的来源，并在每条趋势的 \`source\` 里写明来源网址和查看日期（${today}）。联网失败、被拦截或没有这类工具时，请在 \`honesty\` 里如实说明（例如「本次未能联网」），只依据下面的材料和你的行业常识，并把相应趋势的 \`confidence\` 写成「低」、\`source\` 写成「推断」。`
    : '作者没有打开联网。请只依据下面「作者提供的材料」和你的行业常识；材料支撑不了的趋势，`confidence` 必须写「低」，`source` 必须写「推断」。';

const RULES = `1. 不编造数据：不写没有来源的榜单名次、销量、阅读量，也不写没有出处的「据统计」「数据显示」。宁可少写，不要编。
2. 每条 signals 都要有 \`source\`（网址 /「作者提供的材料」/「推断」）和 \`confidence\`（高 / 中 / 低）；来源是「推断」的，把握不得写「高」。
3. 候选必须是题材元素的新组合，并写明差异点。不复述任何现有作品的情节、人物和专名；对标只写同类作品的类型特征，不需要书名。
4. 每个候选都要写风险（同质化、政策与审核、写作难度、长线难度），不能只写卖点。
5. 不替作者做决定：写清每个候选的长处、短处，以及适合什么样的作者。
6. 最后的 \`honesty\` 要说明哪些是查到的、哪些是推断的，以及盲区（没看的平台、没覆盖的时段）。
7. 只输出 JSON，不要其他文字。`;

const templateOf = (allowWeb: boolean, today: string) => ({
  generatedAt: today,
  scope: { platform: '', channel: '', usedWeb: allowWeb ? 'true 或 false（如实）' : false },
  signals: [
    {
      trend: '一句话写一条趋势',
      evidence: '支撑它的具体观察',
      source: 'URL / 作者提供的材料 / 推断',
      confidence: '高|中|低',
    },
  ],
  candidates: [
    {
      title: '暂定书名',
      genre: '题材组合，例如：都市 × 悬疑 × 轻喜剧',
      logline: '一句话卖点，不超过 40 字',
      hook: '前三章的钩子',
      readers: '目标读者',
      differentiator: '和同类作品不一样的地方',
      comps: [{ kind: '同类作品的类型特征（不需要书名）', why: '为什么拿它对比' }],
      risks: ['同质化 / 审核 / 写作难度 / 长线难度'],
      difficulty: '低|中|高',
      fit: '它在哪里符合作者的偏好',
      firstSteps: ['接下来要做的 2–3 件事'],
    },
  ],
  honesty: ['这次调研的边界和盲区'],
});

export function buildRadarPrompt(input: RadarInput, resultPath: string, today = todayStr()): string {
  const { allowWeb } = input;
  const preferences = preferencesOf(input);
  const sections = [
    [`# 任务：选题雷达（${today}）`],
    [
      `你是网文市场调研员兼选题策划。请为作者给出 **${topicsWanted(input.count)} 个原创选题方向**，每个都要有依据、有差异点、有风险。`,
      '严格按下面的 JSON 输出。**这是调研与策划，不是写正文**：不要写任何章节、不要写大段剧情。',
    ],
    [
      '## 作者的偏好',
      ...(preferences.length > 0
        ? preferences
        : ['（作者没填偏好：请先按当前平台上有读者基础的几个大方向各出几个）']),
    ],
    ['## 调研方式', researchBy(allowWeb, today)],
    ['## 作者提供的材料（榜单 / 热评 / 热词，可能为空）', materialOf(input)],
    ['## 铁律（违反任何一条，这份雷达就作废）', RULES],
    ['## 输出格式', '```json', JSON.stringify(templateOf(allowWeb, today), null, 2), '```'],
    [
      '## 再补一件事（重要）',
      `${JSON_INTO_FILE}\`${resultPath}\``,
      '只写这一个文件：不要改动任何正文，不要新建别的文件，不要写解释文字进去。写完回复一句「已写入」即可。',
    ],
  ];
  return sections.map((lines) => lines.join('\n')).join('\n\n');
}
