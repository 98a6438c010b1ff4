import type { PromptTemplate } from '../../common/records/task';

/** Shown while the service has no templates of its own. */
export const DEFAULT_TEMPLATES: readonly PromptTemplate[] = [
  {
    code: 'novel-polish',
    name: '✍️ 小说文学润色',
    description: '优化行文节奏与修辞，剔除死板的副词与赘言，让故事描写更具画面感与张力。',
    content: '请润色上述文本，提升文学表现力，重点增强环境氛围与角色微表情，保留原本情节主线。',
    scope: 'general',
  },
  {
    code: 'humanize-sentences',
    name: '⚡ 去 AI 味 · 短句化改写',
    description: '针对 AI 生成的冗长假大空复合句，快速拆分为地道中文短句，多用动词传神。',
    content: '请将这段内容去 AI 味，重构为干净利落的短句，强化动作与对话交互，语言更贴近生活。',
    scope: 'general',
  },
  {
    code: 'proofread-correct',
    name: '🔍 错别字与语病校对',
    description: '智能扫描上下文，校正同音错别字、标点符号规范以及语病逻辑矛盾。',
    content: '请严格校对指定段落的错别字、倒装语病与标点错误，给出修正版本并在末尾简要列明改动。',
    scope: 'general',
  },
  {
    code: 'dialogue-enhance',
    name: '🎭 角色对话与性格强化',
    description: '根据人物设定增强台词口语感，使对话更富戏剧冲突与潜台词。',
    content: '请改写上述人物对话，契合人物身份性格，减少叙述性独白，增强潜台词与情绪爆发力。',
    scope: 'general',
  },
];
