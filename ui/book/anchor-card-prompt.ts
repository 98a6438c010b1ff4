import { ANCHOR_PATH } from './layout';

interface AnchorCardTask {
  /** The book's title. */
  readonly title: string;
  /** The file already holds a card: it is revised. */
  readonly exists: boolean;
  /** The local date, YYYY-MM-DD. */
  readonly today: string;
}

const REQUIREMENTS = `
1. 一句话简介：不超过 40 字，写清主角是谁、处在什么境地、想要什么、最大的阻碍是什么。
2. 简介：不超过 300 字，可以直接放到作品页；不要剧透结局。
3. 主线承诺：3–5 条，读者为什么会一直追这本书；具体到爽点、悬念或人物关系，不写空话。
4. 结局锁：结局往哪个方向走（可以只锁方向、不定细节）；确实还没想好就写「未锁定」。
5. 不可违背：最多 10 条，包括世界规则、人物底线、文风禁忌；正文里不许出现的词（例如古代背景里的现代词）写成一行「禁：词1、词2」。
6. 主线节点：3–8 个，按 N1、N2…… 编号；只给全书前半段的节点定章节范围，后半段写「待定」（半程规划）；已经完成的节点用 [x] 打勾。
7. 只写这一个文件，不要改动任何别的文件。`.trim();

const SECTIONS = `
## 一句话简介
…

## 简介
…

## 主线承诺
- …

## 结局锁
…

## 不可违背
- …

## 主线节点
- [ ] N1 · 第001-030章 · …
- [ ] N2 · 第031-080章 · …
- [ ] N3 · 待定 · …`.trim();

const REVISE = `\`${ANCHOR_PATH}\` 已存在：先读它，在它的基础上修订；版本号加 1，并在「修订记录」末尾追加一行说明改了什么、为什么。`;

/** The layout of the card's file, as a prompt shows it. */
export const anchorCardLayout = ({ exists, today }: Omit<AnchorCardTask, 'title'>): readonly string[] => [
  `## 格式（严格照抄结构，写入 \`${ANCHOR_PATH}\`，覆盖原文件）`,
  '# 锚点卡',
  `- 版本：${exists ? '原版本 + 1' : '1'}`,
  `- 更新时间：${today}`,
  '',
  SECTIONS,
];

/** Asks the assistant to write or revise the anchor card. */
export const buildAnchorCardPrompt = ({ title, exists, today }: AnchorCardTask): string =>
  [
    `# 任务：为${title.trim() ? `《${title}》` : '这本书'}${exists ? '修订' : '写'}锚点卡`,
    '',
    '锚点卡就是这本书的「简介」和底线：以后的每一步规划、每一章正文、每一次审稿都先看它，并且必须跟着它走。',
    '',
    '先读 `立项规划/` 里已经完成的步骤文件：至少读「第1步-定位.md」和「第2步-核心创意.md」；「第6步-主线大纲.md」和「第7步-分卷分章.md」存在时也要读。',
    ...(exists ? [REVISE] : []),
    '',
    '## 要求',
    REQUIREMENTS,
    '',
    ...anchorCardLayout({ exists, today }),
    '',
    `写完只回复一句：「已写入 ${ANCHOR_PATH}」。`,
  ].join('\n');
