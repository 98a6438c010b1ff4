import { useBookProfile } from '../book/book-state';
import { Checkbox } from '../widgets/Checkbox';

const WHAT = {
  chapter: '场景规划带「主线卷纲与节奏」（前三章再加「开篇与钩子」），审稿 / 修订带「章节自检与最小改稿」',
  plan: '锚点卡 / 定位 / 简介用「选题与开书定位」，人物用「衡镜·角色人格研究」+「人物群像与关系」，世界观 / 大纲 / 分章 / 成长阶梯用「主线卷纲与节奏」，开篇用「开篇与钩子」+「章节自检」',
  all: '立项各步与逐章的场景规划 / 审稿 / 修订',
};

interface AutoSkillsToggleProps {
  workspaceId: string;
  scope: keyof typeof WHAT;
  disabled?: boolean;
}

/** Whether the built-in writing methods come along with each step of a book. */
export function AutoSkillsToggle({ workspaceId, scope, disabled }: AutoSkillsToggleProps) {
  const [{ autoSkillsOff }, saveProfile] = useBookProfile(workspaceId);
  return (
    <Checkbox
      checked={!autoSkillsOff}
      disabled={disabled}
      onChange={(on) => saveProfile({ autoSkillsOff: on ? undefined : true })}
    >
      每一步自动带上对应的内置写作方法（Skill）：{WHAT[scope]}。方法只是参考，不是本书设定；你写的要求和手选的
      Skill 优先。（这一项只存在这台电脑上）
    </Checkbox>
  );
}
