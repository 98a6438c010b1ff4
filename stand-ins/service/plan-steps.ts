/** The steps of a novel plan with the category under which their products stand in the setting collection. */
export const PLAN_STEPS = [
  {
    key: 'position',
    title: '定位',
    category: 'position',
    task: '确定题材与频道、发布平台、篇幅与更新节奏、读者卖点，并用一句话讲清这个故事：主角是谁、处在什么困境、想要什么、最大的阻碍是什么。给出三个有实质差别的方案，说明各自的长处与风险，再推荐一个。',
  },
  {
    key: 'idea',
    title: '核心创意',
    category: 'idea',
    task: '写出一句话故事、与同类作品的差别、主角的优势（金手指）及其限制和代价，以及开篇的钩子。创意要落到具体的设定与场面，不停留在形容词上。',
  },
  {
    key: 'world',
    title: '世界观',
    category: 'world',
    task: '只写会影响人物行动的部分：时代与地理、力量体系及其门槛和代价、普通人的生活常识、不能违背的铁律。每条规则都写明违反它会怎样。',
  },
  {
    key: 'character',
    title: '人物',
    category: 'character',
    task: '为主角、主要配角和反派各写一张人物卡：姓名、身份、想要什么、害怕什么、缺点、说话的样子、会怎样选择、为此付出什么。',
  },
  {
    key: 'faction',
    title: '势力与关系',
    category: 'faction',
    task: '写出各方势力的目标、资源、手段和彼此的利益冲突，再列出主要人物之间的关系：起点、原因、会怎样变化。',
  },
  {
    key: 'outline',
    title: '主线大纲',
    category: 'outline',
    task: '按开端、发展、高潮、结局写出主线，列出关键转折。每个转折都写明起因、人物的选择和后果，以及它兑现了哪一项阅读期待。',
  },
  {
    key: 'chapters',
    title: '分卷分章',
    category: 'chapter',
    task: '写出各卷的目标与章节范围，再给第一卷写章纲。每章写明目标、阻碍、选择、结果和读者新知道的事；允许有缓冲与余波的章节。',
  },
  {
    key: 'packaging',
    title: '简介与包装',
    category: 'packaging',
    task: '写出平台简介（200 字以内）、一句推荐语、三个备选书名和封面说明。只承诺书里真有的内容。',
  },
  {
    key: 'opening',
    title: '开篇第一章',
    category: 'chapter',
    task: '按已确认的第一章章纲写出正文初稿。从具体的场景和动作开始，让读者尽快知道主角要什么、被什么挡住，章末停在一件具体的事上。',
  },
] as const;
