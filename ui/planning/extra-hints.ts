/** Requests that most writers of a first long novel have. */
export const NOVICE_EXTRA_HINTS: readonly string[] = [
  '主角别优柔寡断，该出手就出手',
  '前三章就要有爽点，别铺垫太久',
  '不要后宫，感情线要专一',
  '别大段大段讲设定，用对话和冲突带出来',
];
