import { expect, test } from 'vitest';
import type { WritingForm } from '../../common/records/writing-job';
import type { ChapterProblem } from '../book/scene-plan';
import {
  FORM_NOTES,
  METHOD_CARDS,
  METHOD_PROBLEM_LABELS,
  type MethodStage,
  renderMethodBody,
  resolveMethods,
} from './method-cards';

const STAGES: readonly MethodStage[] = ['plan', 'write', 'audit', 'revise', 'settle'];
const FORMS = Object.keys(FORM_NOTES) as WritingForm[];
const PROBLEMS = Object.keys(METHOD_PROBLEM_LABELS) as ChapterProblem[];
const ALL = METHOD_CARDS.map(({ key }) => key);

const pick = (stage: MethodStage, problems: readonly ChapterProblem[], selectedKeys?: readonly string[]) =>
  resolveMethods({ stage, form: 'long', problems, selectedKeys });
const keysOf = (...query: Parameters<typeof pick>) => pick(...query).items.map(({ key }) => key);

test.each<[MethodStage, readonly ChapterProblem[], string]>([
  ['audit', ['causal', 'scenes'], 'M12 M03 M06'],
  ['revise', ['opening'], 'M12 M11'],
  ['plan', ['opening'], 'M01 M11'],
  ['write', ['expression', 'character'], 'M09 M05 M10'],
  ['write', ['emotion', 'causal'], 'M03 M07'],
  ['settle', PROBLEMS, 'M07 M08'],
  ['write', [], ''],
])('for %s with %j the cards %s are recommended', (stage, problems, keys) => {
  expect(keysOf(stage, problems).join(' ')).toBe(keys);
});

test('three cards always fit into a prompt', () => {
  const lengths = STAGES.flatMap((stage) =>
    FORMS.flatMap((form) =>
      METHOD_CARDS.map((card) => ({ name: `${card.key} ${stage} ${form}`, card, stage, form })),
    ),
  ).map(({ name, card, stage, form }) => ({ name, length: renderMethodBody(card, stage, form).length }));
  expect(lengths.filter(({ length }) => length < 320 || length > 570)).toEqual([]);
});

test('what the author chose is taken as it is, with its reasons and warnings', () => {
  const { items, errors, warnings, blocking } = resolveMethods({
    stage: 'settle',
    form: 'short',
    problems: ['causal'],
    selectedKeys: ['M04', 'M99', 'M04', 'M08'],
  });
  expect(items.map(({ key, reason }) => [key, reason])).toEqual([
    ['M04', '作者手动采用；对应补因果。'],
    ['M08', '作者手动采用；当前未指定对应问题，请确认用途。'],
  ]);
  expect(items[0]!.body).toContain('事实核对：正文里与本方法有关的');
  expect(warnings).toEqual([
    'M04 通常用于 规划、逐章写作、审稿、修订、素材研究；本次已改为章节结算用途，请确认适用。',
    'M04 适用于 长篇小说，当前为短篇小说，请确认适用。',
    'M04 需要作者先确认事业成长的适用前提，不作为通用爽文要求。',
  ]);
  expect([errors, blocking]).toEqual([['未知方法卡 M99，请重新选择已知方法。'], true]);
  expect(keysOf('audit', PROBLEMS, [])).toEqual([]);
  expect(pick('audit', ['scenes']).items[1]!.reason).toBe('审稿阶段，针对场景衔接推荐；适合长篇小说。');
});

test('too many cards block the hand-over and stay whole', () => {
  const { items, usedChars, errors, blocking } = pick('plan', [], ALL);
  expect(items.map(({ body }) => body)).toEqual(
    METHOD_CARDS.map((card) => renderMethodBody(card, 'plan', 'long')),
  );
  expect(errors).toEqual([expect.stringContaining(`占 ${usedChars} 字，超过方法预算 3000 字`)]);
  expect(blocking).toBe(true);
});
