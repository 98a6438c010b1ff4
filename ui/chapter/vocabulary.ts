/** Phrases that mark the prose of a machine. */

export const STOCK_PHRASES: readonly string[] = [
  ...['不禁', '仿佛', '宛如', '犹如', '似乎', '不由自主', '下意识', '难以言喻', '说不出的'],
  ...['深吸一口气', '倒吸一口凉气', '心中一凛', '心头一震', '心中暗道', '眼中闪过一丝', '眼底闪过'],
  ...['嘴角勾起', '嘴角微微上扬', '嘴角抽了抽', '目光一凝', '瞳孔骤缩', '脸色一变', '面色一沉'],
  ...['空气仿佛凝固', '时间仿佛静止', '气氛变得凝重', '就在这时', '就在此时', '与此同时'],
  ...['值得一提的是', '不得不说', '毫无疑问', '显而易见', '某种程度上', '命运的齿轮', '命运的车轮'],
];

export const SOFT_ADVERBS: readonly string[] = ['微微', '淡淡', '轻轻', '缓缓', '静静', '默默', '悄悄'];

export const SUMMARY_ENDINGS: readonly string[] = [
  ...['总之', '总而言之', '综上所述', '这一刻', '从此以后', '从这一刻起', '终于明白', '终于懂得'],
  ...['才刚刚开始', '才刚刚拉开', '新的篇章', '故事还在继续', '一切都将', '一切才刚刚'],
];

/** How an assistant announces a chapter that it was only to write. */
export const ANNOUNCEMENT =
  /^.{0,12}(?:(?:以下|下面|这)(?:就)?是.{0,30}(?:正文|第[^，。]{1,8}章).{0,16}|第[^，。]{1,8}章.{0,12}(?:正文|内容)如下)[:：]$/;

/** A feeling that is named instead of shown. */
export const EMOTION_TELLING =
  /(?:感到|觉得|心中|心里|心头)(?:一阵|一丝|一股|无比|十分|非常|很|极其)?(?:愤怒|悲伤|恐惧|害怕|绝望|开心|高兴|激动|紧张|失落|震惊|欣慰|委屈|不安)/g;

/** A crowd that reacts as one. */
export const CROWD_UNIFORM =
  /(?:众人|所有人|全场|大家|周围的人|围观的人|在场的人)(?:都|纷纷|齐齐|无不|一片|顿时|瞬间|皆)?(?:震惊|哗然|倒吸|愣住|呆住|惊呆|沸腾|鸦雀无声|目瞪口呆|面面相觑)/g;

/** Words that tie a sentence together: beside another character they are no name. */
export const FUNCTION_WORD = /[对把被从在向往给跟与和的地得了着过是不也就都又很之以于为我你他她它这那]/;
