/** Sample answers for each step of a short story, whose results are checked for more than their form. */

const SIGN = '示例模型';

export interface SampleWork {
  /** Written one after another. */
  readonly files: readonly { readonly path: string; readonly content: string }[];
  readonly reply: string;
}

type Prose = (wanted: number, seed: string) => string;

const json = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;

const STORIES = [
  {
    title: '示例：雨夜末班船上多了一个没买票的人',
    logline: '示例：守渡口的林风要送走最后一船人，却发现船上有人认得他失踪的父亲',
    emotion: '后怕',
  },
  {
    title: '示例：我把旧手机还回去那天全小区的灯都灭了',
    logline: '示例：修手机的周敏想还掉一部旧手机，机主却说自己三年前就不在了',
    emotion: '终于放下',
  },
  {
    title: '示例：他们让我背锅那天我正好带着账本来上班',
    logline: '示例：会计沈知夏被推出来顶罪，她手里那本账能让所有人坐不住',
    emotion: '憋屈后的翻盘',
  },
];
const TITLES = ['示例书名：末班船', '示例书名：半张船票', '示例书名：不开的船', '示例书名：第十三个人'];
const HONESTY = [`这些内容由${SIGN}填写，没有做过调研，只用来演示流程。`];
const SIGNALS = [
  { kind: '题材', trend: '示例：单场景悬疑', evidence: '示例观察', source: '推断', confidence: 'low' },
];

function seed(prompt: string) {
  const genreName = /\n- 题材：([^\n（]{1,20})(?:（(?!候选)|\n)/.exec(prompt)?.[1] ?? '悬疑惊悚';
  const candidates = STORIES.map(({ title, logline, emotion }, at) => ({
    genreName: at < 2 ? genreName : '女生生活',
    title,
    titleCandidates: TITLES,
    logline,
    emotion,
    whyHot: '示例：一个地点、一个晚上、一个问题，适合一次读完。',
    audience: '示例：睡前想读完一个完整故事的人。',
    demandEvidence: ['示例：单场景悬疑容易读完。'],
    benchmarks: [],
    hook: '示例：第一句就少了一张船票。',
    twist: '示例：多出来的人是来送信的；船票和雨衣两处埋线。',
    risks: ['示例：开头太满会提前说破。'],
    opportunities: [],
    idea: `${logline}。开船之前必须弄清他是谁，代价是错过今晚唯一的退路。先起疑，再误会，最后把真相说出来。`,
  }));
  return { signals: SIGNALS, candidates, honesty: HONESTY };
}

function card(prompt: string) {
  const count = Number(/正好 (\d+) 节/.exec(prompt)?.[1] ?? 8);
  const person = (name: string, role: string, want: string) => ({ name, role, want });
  return {
    title: TITLES[0],
    titleCandidates: TITLES,
    logline: STORIES[0]!.logline,
    intro: ['示例：最后一班船要开了。', '示例：船上多了一个人。', '示例：他手里是父亲的船票。'],
    characters: [
      { ...person('林风', '主角', '在天亮前弄清父亲的下落'), secret: '他藏起了父亲留下的半张船票' },
      person('老船夫', '对手', '按时把船开走'),
      person('陌生人', '关键配角', '把一封信交到对的人手里'),
    ],
    coreEmotion: '后怕之后的释然',
    sections: Array.from({ length: count }, (_, at) => ({
      n: at + 1,
      title: `示例：第 ${at + 1} 次敲门`,
      beat: `示例：林风第 ${at + 1} 次去问那个陌生人，得到一个和上次不同的回答。`,
      hook: '示例：船舱里又少了一件东西。',
    })),
    twist: '示例：陌生人不是乘客，他是来还船票的；第一节的雨衣已经说明了这一点。',
    ending: '示例：林风把两半船票拼在一起，让船按时开走。',
  };
}

/** The sections that a prompt quotes, with the file of each where it names one. */
const sectionsOf = (prompt: string) =>
  [
    ...prompt.matchAll(
      /\n### 第 (\d+) 节 · [^\n]*?(?:（文件：`([^`\n]+)`）)?\n([\s\S]*?)(?=\n\n### 第 |\n\n## )/g,
    ),
  ].map(([, n, path = '', text = '']) => ({ n: Number(n), path, text }));

function audit(prompt: string) {
  const [first] = sectionsOf(prompt);
  const evidence = first?.text.split('\n')[0]?.slice(0, 60) || '示例';
  const issue = { id: 'I1', severity: 'major', section: 1, dimension: '开篇', title: '示例：开头慢了半拍' };
  return {
    verdict: 'pass_with_notes',
    issues: [{ ...issue, evidence, suggestion: '示例：先写少了的那张船票。' }],
    summary: `${SIGN}的自检，只用来演示流程。`,
  };
}

/** Marks the section that the first issue names and leaves the rest: a sample must not cost a writer any text. */
function revise(prompt: string, path: string): SampleWork['files'] {
  const [, issueId, n = '1'] = /\n- (\S+)（\w+ · 第 (\d+) 节）/.exec(prompt) ?? [];
  const section = sectionsOf(prompt).find((one) => one.n === Number(n));
  if (!issueId || !section) return [{ path, content: json({ fixed: [], skipped: [] }) }];
  const [first, ...rest] = section.text.split('\n');
  const revised = [`${first}（${SIGN}修订过这一段。）`, ...rest].join('\n');
  const fixed = [{ issueId, section: section.n, change: '示例：在第一段留下了修订的标记' }];
  return [
    { path: section.path, content: `${revised}\n` },
    { path, content: json({ fixed, skipped: [] }) },
  ];
}

function radar(prompt: string) {
  const first = (label: string) => new RegExp(`\\n- ${label}：([\\w-]+)=`).exec(prompt)?.[1] ?? '';
  const candidates = STORIES.map((story, at) => ({
    ...story,
    titleCandidates: TITLES,
    genreId: first('题材'),
    tagIds: [first('标签')],
    hook: '示例：第一句就少了一张船票。',
    twist: '示例：多出来的人是来送信的。',
    seedClues: ['示例：船票', '示例：雨衣'],
    sectionBeats: ['第1节：少了一张票', '第2节：多了一个人', '第3节：信上是他的名字'],
    intro: ['示例：最后一班船要开了。'],
    risks: ['示例：开头太满会提前说破'],
    score: { demand: 8 - at, competition: 4, differentiation: 7, fit: 8, click: 6 },
  }));
  return { generatedAt: '', signals: SIGNALS, candidates, honesty: HONESTY };
}

/** What a prompt of the short-story workshop asks for; null for any other prompt. */
export function sampleShort(prompt: string, prose: Prose): SampleWork | null {
  if (prompt.startsWith('# 任务：短篇选题雷达')) return { files: [], reply: json(radar(prompt)) };
  const path = /(?:写进工作区文件|你上一轮写进|另外写一个 JSON 到) `([^`\n]+)`/.exec(prompt)?.[1];
  if (!path) return null;
  const reply = `已写入 \`${path}\`。内容由${SIGN}生成，只用来演示流程。`;
  const one = (content: string) => ({ files: [{ path, content }], reply });
  if (prompt.startsWith('你是写番茄短故事的选题策划')) return one(json(seed(prompt)));
  if (/^你上一轮写进 `[^`]+` 的创作卡|^你是写番茄短故事的作者。请根据/.test(prompt))
    return one(json(card(prompt)));
  if (prompt.startsWith('你是写番茄短故事的作者。现在写')) {
    return one(`${prose(Number(/目标字数：约 (\d+) 字/.exec(prompt)?.[1] ?? 1000), path)}\n`);
  }
  if (prompt.startsWith('你是短篇编辑。')) return one(json(audit(prompt)));
  if (prompt.startsWith('你是短篇修订编辑。')) return { files: revise(prompt, path), reply };
  return null;
}
