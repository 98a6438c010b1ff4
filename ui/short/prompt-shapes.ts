/** The JSON that the prompts show as the form of their results. */

const inJson = (value: unknown): string => JSON.stringify(value, null, 2);

/**
 * Five titles that follow a first one written by each shape itself, so both examples show six
 * titles.
 */
const OTHER_TITLES = ['备选书名二', '备选书名三', '备选书名四', '备选书名五', '备选书名六'];

/**
 * The values are instructions as much as samples: they carry length limits, allowed kinds and the
 * order to leave a list empty instead of inventing. Changing a text here changes what the
 * assistant is told, not just how the example looks.
 */
export const seedShape = (): string =>
  inJson({
    signals: [
      {
        kind: '题材|官方征稿|读者口碑|风险|平台机制',
        trend: '一条当前趋势',
        evidence: '具体观察（活动写清奖励档位与截止、风险写清出处）',
        source: 'URL / 平台观察 / 推断',
      },
    ],
    candidates: [
      {
        genreName: '题材名（作者选了题材就写那个；不限则标这一候选自己的题材）',
        title: '暂定书名（12–25 字完整句）',
        titleCandidates: ['备选书名一', ...OTHER_TITLES],
        logline: '一句话冲突：谁想要什么、被谁挡住、代价是什么（不超过 60 字）',
        emotion: '读者读完的情绪，例如：憋屈后的翻盘',
        whyHot: '为什么这个选题现在值得写：结合调研到的趋势说题材、情绪、冲突密度（不许编数据）',
        audience: '目标读者是谁、在什么场景刷到它（40–100 字）',
        demandEvidence: ['需求证据 1：引用调研到的趋势 / 官方征稿方向，说明这个选题吃到了哪条（有来源就带）'],
        benchmarks: ['同方向最近爆过的作品或改编案例，一句话说它爆在哪；没有就写空数组，不复述任何作品剧情'],
        hook: '前三行怎么写：具体到第一句抛什么异常 / 冲突',
        twist: '反转方向 + 至少 2 处埋线埋在哪',
        risks: ['风险：同质化 / 审核 / AI 味 / 写作难度，各写具体'],
        opportunities: ['可投的官方活动与稿费参照：活动名 + 档位 + 截止（查不到就写空数组，不许编）'],
        idea: '200–400 字的故事想法：谁、想要什么、被什么挡住、代价；情绪承诺；反转方向；3–6 个节拍草图',
      },
    ],
    honesty: ['哪些是查到的、哪些是推断、这次调研的盲区'],
  });

/**
 * The example has as many sections as the card must have, numbered from 1: a count of 2 gives `n`
 * 1 and 2. The card prompt demands the same count and numbering in words, so the two have to
 * agree.
 */
export const cardShape = (sectionCount: number): string =>
  inJson({
    title: '最终书名',
    titleCandidates: ['备选书名一（换个类型再来一张）', ...OTHER_TITLES],
    logline: '一句话故事：谁，想要什么，被什么挡住，代价是什么',
    intro: ['简介第一句', '简介第二句', '简介第三句'],
    characters: [
      {
        name: '人物名',
        role: '主角 / 对手 / 关键配角',
        want: '他此刻最想要的东西',
        secret: '不愿被人知道的（可省略）',
      },
    ],
    coreEmotion: '读者读完应该留在心里的那种情绪，例如：憋屈后的翻盘',
    sections: Array.from({ length: sectionCount }, (_, at) => ({
      n: at + 1,
      title: `第 ${at + 1} 节的标题`,
      beat: '这一节发生什么：冲突、选择、后果',
      hook: '节末把读者推向下一节的东西',
    })),
    twist: '反转是什么、前面埋在哪',
    ending: '结局怎么收、兑现开篇的哪个承诺',
  });

/**
 * `section` is shown as a number, and the audit prompt adds that 0 stands for the whole story. The
 * `id` matters beyond the audit, since the revision record names its issues by it.
 */
export const auditShape = (): string =>
  inJson({
    verdict: 'pass | pass_with_notes | needs_revision',
    issues: [
      {
        id: 'I1',
        severity: 'blocker | major | minor',
        section: 1,
        dimension: '开篇 / 连贯 / 人物 / 反转 / 文风 / 字数',
        title: '一句话说清问题',
        evidence: '原文里的那句话或那个事实',
        suggestion: '怎么改，尽量具体',
      },
    ],
    summary: '一两句话总评',
  });

/**
 * `issueId` repeats the id of an audit issue. Each issue is to land in one of the two lists, and
 * when there is nothing to mend the revise prompt asks for both to be empty.
 */
export const revisionShape = (): string =>
  inJson({
    fixed: [{ issueId: 'I1', section: 1, change: '实际改了什么（一句话）' }],
    skipped: [{ issueId: 'I2', reason: '为什么没改' }],
  });
