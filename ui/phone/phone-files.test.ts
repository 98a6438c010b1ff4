import { expect, test } from 'vitest';
import { phoneHookPlanPath, phoneStyleResultPath } from './phone-files';

test('an id that could name another file is refused before it becomes part of a path', () => {
  const id = '6f9619ff-8b86-D011-b42d-00c04fc964ff';
  expect(phoneHookPlanPath(id, '检查')).toBe(`写作任务/开写计划检查-手机-${id}`);
  expect(() => phoneStyleResultPath('../../立项规划/锚点卡')).toThrow('文风蒸馏任务编号无效');
  expect(() => phoneStyleResultPath(id.slice(1))).toThrow('文风蒸馏任务编号无效');
});
