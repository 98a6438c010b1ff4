import { expect, test } from 'vitest';
import { presetGroups } from './PresetTextPicker';

test.each([
  [12, 3, 0],
  [13, 1, 0],
  [13, 2, 2],
])('%i texts in %i groups are offered in %i groups', (count, groups, offered) => {
  const items = Array.from({ length: count }, (_, at) => ({
    id: `${at}`,
    text: '…',
    group: `组${at % groups}`,
  }));
  expect(presetGroups(items)).toHaveLength(offered);
});
