import type { SkillItem } from '../../common/records/library';

/** The prose skill that every book has until its author turns it off or chooses another. */
export const HUMAN_WRITING: SkillItem = {
  id: 'builtin-human-writing',
  skillKey: 'human-writing',
  name: '像人写的正文',
  description: '让动作、对话和细节自己说话，少用套话和总结。',
  source: 'builtin',
  enabled: true,
  body: `# 像人写的正文

1. 用看得见的动作和听得见的话推进，不替读者总结人物的心情。
2. 一个场景只留一两个准确的细节；说过的事不换个说法再说一遍。
3. 对话各有各的目的：每个人都想要点什么，话里留半句。
4. 长短句交错，读出声来不绕口；能用动词就不用形容词。
5. 不用「不是……而是……」「仿佛……一般」「空气仿佛凝固」这类现成句子，不写排比式的感慨。
6. 章末停在一件具体的事上，不写预告，不喊口号。`,
};
