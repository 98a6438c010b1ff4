import { expect, test } from 'vitest';
import { parseStructureResearch } from '../chapter/structure-research';
import { structureEntry } from './structure';

const mechanism = {
  name: '迟来的回答',
  principle: '先给动作再给原因',
  forms: ['long'],
  prerequisites: '有秘密',
  limits: '短篇慎用',
  failureModes: '拖太久',
  redesign: '换掉事件',
};

/** A study of twelve units with so many characters in each field. */
function study(length: number) {
  const field = '因'.repeat(length);
  const choice = { character: '主角', decision: field, reason: field, consequence: field };
  const unit = {
    name: '渡口',
    citations: [{ sectionId: 3, chapter: '第三章', quote: '船家没有回头' }],
    choices: Array(12).fill(choice),
  };
  const head = {
    schema: 'structure-research.v1',
    role: 'reference-only',
    referenceBook: '江上',
    form: 'long',
  };
  return parseStructureResearch(
    JSON.stringify({ ...head, units: Array(12).fill(unit), mechanisms: [mechanism] }),
  );
}

test('a study is stored as it can be read back, or refused', () => {
  const long = study(170);
  expect(JSON.stringify(long, null, 2).length).toBeGreaterThan(100_000);
  expect(parseStructureResearch(structureEntry(long).content)).toEqual(long);
  expect(() => structureEntry(study(205))).toThrow('研究结果超过 100000 字符');
});
