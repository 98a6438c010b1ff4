import { expect, test } from 'vitest';
import { questionsIn } from './use-review';

test('what the assistant could not decide is found in both files, once', () => {
  const card = '## 修订记录\n- v1：整理简介\n- 待作者确认：师父是否已死\n';
  const ladder = '## 防线\r\n  - G2 · 待作者确认：金丹的代价\r\n- 待作者确认：师父是否已死';
  expect(questionsIn(card, null, ladder)).toEqual([
    '待作者确认：师父是否已死',
    'G2 · 待作者确认：金丹的代价',
  ]);
});
