/** How each step is to use the built-in writing methods that it brings along. */

export const BUILTIN_SKILL = {
  persona: 'novel-character-persona',
  positioning: 'novel-market-positioning',
  hook: 'novel-opening-hook',
  pacing: 'novel-outline-pacing',
  ensemble: 'novel-character-ensemble',
  audit: 'novel-revision-audit',
  foreshadowing: 'novel-foreshadowing',
} as const;

export const DEFAULT_USAGE = '按本步用途参考这份方法；它是写作方法，不是本书设定。';

type UsageTable = Readonly<Record<string, Readonly<Record<string, string>>>>;

/** Skill key, then step. */
export const USAGE: UsageTable = {
  [BUILTIN_SKILL.persona]: {
    character:
      '这一步是设计本书自己的人物，不是研究参考书：不需要原文证据片段，也不借用别的作品的人物。按方法里的维度（思维框架、决策习惯、表达 DNA、价值与底线、弧光、诚实边界），给主角和两三个最重要的配角各写一段，让他们在压力下怎么选可以预料，说话一听就分得出是谁。事实以简介、锚点卡和已有设定为准。',
  },
  [BUILTIN_SKILL.ensemble]: {
    character:
      '检查人物之间的欲望冲突、关系选择和分工：每个主要人物都有自己的诉求，并且会做出改变关系的选择。',
    faction: '每个势力都有自己的利益、底线和会与主角摩擦的具体诉求；关系随剧情里的选择变化，不靠设定说明。',
  },
  [BUILTIN_SKILL.positioning]: {
    anchor:
      '用来校准锚点卡的一句话简介、主线承诺和差异点：承诺要具体，后面兑现得了；没有数据就不下市场结论。',
    position: '用来确定题材承诺、目标读者、差异点和开篇要做的准备；没有榜单数据就不判断名次和收益。',
    idea: '用来打磨核心创意的一句话故事和卖点：要具体，读者在前几章就看得见。',
    packaging: '用来写书名和对外的简介：不剧透结局，突出读者一眼就能感受到的东西。',
  },
  [BUILTIN_SKILL.hook]: {
    idea: '用来设计开篇钩子的候选：要符合题材承诺，后文兑现得了。',
    opening:
      '用来设计第一章的开头和章末钩子：从看得见的处境和具体事件切入，主角主动应对，章末留下一个很快就能推进的问题。',
    scene: '本章在前三章之内：按这份方法检查开篇承诺是否兑现、章末钩子是否成立。',
  },
  [BUILTIN_SKILL.pacing]: {
    world: '把世界规则写成会约束剧情的硬规则，每条写明它带来什么冲突或代价。',
    outline: '用来安排主线、卷纲和节奏：前半程写细，后半程只写方向（半程规划）；每卷有明确的阶段目标和兑现。',
    chapters: '每章写明功能（推进 / 兑现 / 缓冲 / 转折），连着看几章，节奏要有起伏。',
    ladder: '阶梯的每一级之间要有看得见的跃升和代价，不要每章都突破。',
    scene: '把本章拆成有功能的场景，每场写明目标、阻碍、选择和结果，下一场由上一场的后果引出。',
  },
  [BUILTIN_SKILL.audit]: {
    opening:
      '写完第一章先按这份方法自检：只认有原文证据的问题，在写入前直接对正文做最小修改；自检过程不写进产物。',
    audit: '按这份方法逐项查找有原文证据的缺口；没有证据就不算问题，不改变作者的文风。',
    revise: '只做最小修改：只处理作者勾选的问题，其余内容和文风保持不变。',
  },
  [BUILTIN_SKILL.foreshadowing]: {
    'hook-plan':
      '根据本书规划和已有剧情设计可埋可收的伏笔；已埋内容只给回收建议，新增条目先作为计划供作者核对。',
  },
};

export const DESLOP_USAGE: Readonly<Record<string, string>> = {
  'novel-ai-scrub':
    '修订轮附加（作者按书打开）：对照清单识别模板腔（AI 高频用名 / 情绪三件套 / 否认三连 / 无效前摇 / 疲劳词 / 文学滤镜），只做最小修改，不要把人物各自的声音磨平。',
  'novel-humanizer-zh':
    '修订轮附加（作者按书打开）：按方法里的五条规则改写；检测结果只用来找出生硬的地方，不是文学裁判；有力的短句就算被标成 AI 也保留。',
};
