export interface PromptUnit {
  readonly key: string;
  readonly title: string;
  readonly group: string;
  readonly note: string;
  /** False for tasks of the system's own: they always use the built-in wording. */
  readonly selectable: boolean;
}

const unit = (key: string, group: string, title: string, note: string): PromptUnit => ({
  key,
  title,
  group,
  note,
  selectable: true,
});

const internal = (...row: Parameters<typeof unit>): PromptUnit => ({ ...unit(...row), selectable: false });

export const PROMPT_UNITS: readonly PromptUnit[] = [
  unit(
    'synopsis-assist',
    '开始前',
    '选题并写简介草稿',
    '简介留空时交给云端助手选题、写简介草稿（一键成书设置页）',
  ),
  unit('anchor', '立项', '锚点卡（以简介为准）', '把作者的简介整理成锚点卡——全书最高优先级事实源'),
  internal('anchor-backfill', '补录', '锚点卡（从已有材料归纳）', '存量书没有锚点卡时从设定与正文归纳'),
  unit('ladder', '立项', '成长阶梯', '力量 / 资源 / 财富 / 地位 / 关系的底层账本'),
  internal('ladder-repair', '立项', '成长阶梯：自动修正', '校验不过时自动修一轮（内部任务）'),
  internal('ladder-backfill', '补录', '成长阶梯（反推）', '从已有设定与正文反推阶梯'),
  internal('ladder-kb', '立项', '阶梯摘要写进设定集', '把阶梯摘要存成设定集条目（内部任务）'),
  internal('growth-batch', '补录', '正文成长补录', '分批读已有章节补成长记录'),
  internal('growth-apply', '补录', '成长记录应用', '把补录结果写进成长台账（内部任务）'),
  internal('hook-plan', '立项', '伏笔与爽点计划', '哪章埋什么伏笔、哪章收、哪几章给读者爽'),
  unit('step:position', '九步规划', '① 定位', '题材频道 / 平台 / 篇幅节奏 / 读者卖点 / 一句话故事'),
  unit('step:idea', '九步规划', '② 核心创意', 'logline / 差异化卖点 / 金手指 / 开篇钩子'),
  unit('step:world', '九步规划', '③ 世界观', '时代地理 / 力量体系 / 社会常识 / 世界铁律'),
  unit('step:character', '九步规划', '④ 人物', '主角 / 配角 / 反派的人物卡'),
  unit('step:faction', '九步规划', '⑤ 势力与关系', '势力格局与关系网'),
  unit('step:outline', '九步规划', '⑥ 主线大纲', '三幕结构 / 关键转折清单'),
  unit('step:chapters', '九步规划', '⑦ 分卷分章', '卷纲 / 首卷章纲 / 全书目标'),
  unit('step:packaging', '九步规划', '⑧ 简介与包装', '平台版简介 / 推荐语 / 封面简报'),
  unit('step:opening', '九步规划', '⑨ 第一章', '第一章正文初稿'),
];
