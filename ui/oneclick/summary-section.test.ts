import { expect, test } from 'vitest';
import { upsertSummarySection } from './summary-section';

const NEW = '## 成长\n- 位置：P2\n';

test.each([
  ['a blank section', '## 摘要\n一', ' ', '## 摘要\n一'],
  ['Windows line ends', '## 摘要\r\n一\r\n', NEW, '## 摘要\r\n一\r\n\r\n## 成长\r\n- 位置：P2\r\n'],
  ['a section that is there', '## 成长\n旧\n\n\n## 爽点\n无', NEW, '## 成长\n- 位置：P2\n\n\n## 爽点\n无'],
  ['after the mood', '## 情绪\n紧\n\n## 爽点\n无', NEW, '## 情绪\n紧\n\n## 成长\n- 位置：P2\n\n## 爽点\n无'],
  [
    'the mood is last',
    '## 爽点\n无\n\n## 情绪\n紧\n',
    NEW,
    '## 爽点\n无\n\n## 情绪\n紧\n\n## 成长\n- 位置：P2\n',
  ],
  [
    'before the thrills',
    '## 摘要\n一\n\n## 爽点\n无',
    NEW,
    '## 摘要\n一\n\n## 成长\n- 位置：P2\n\n## 爽点\n无',
  ],
  ['an empty file', '', NEW, '## 成长\n- 位置：P2'],
  ['no heading of this level', '### 情绪\n##爽点\n', NEW, '### 情绪\n##爽点\n\n## 成长\n- 位置：P2\n'],
])('%s', (_, text, section, wanted) => {
  expect(upsertSummarySection(text, '成长', section)).toBe(wanted);
});
