import { expect, test } from 'vitest';
import type { Annotation, AnnotationReplyEntry } from '../../common/records/annotation';
import { agentSkipText, annotationSteps, modelNameOf, statusPill, timeAgoText } from './annotation-model';
import { answeredReply, canContinue, nextModelName, repliedText } from './use-annotation-card';

const annotation = (fields: Partial<Annotation>) => ({ id: 'a', status: 'pending', ...fields }) as Annotation;

test.each([
  ['pending', 'queued', 'done active pending pending', '等待托管电脑领取'],
  ['processing', 'running', 'done done active pending', '助手正在改写文档'],
  ['waiting_user', 'succeeded', 'done done waiting waiting', '助手停下来等你的回复'],
  ['pending', 'failed', 'done stopped stopped stopped', '任务中断'],
  ['resolved', 'succeeded', 'done done done done', ''],
  ['rejected', 'succeeded', 'done done done stopped', '结果被驳回'],
  ['processing', undefined, 'done active active pending', '等待托管电脑领取'],
  ['obsolete', 'succeeded', 'stopped done done pending', ''],
  ['waiting_user', 'dead', 'done stopped stopped stopped', '助手停下来等你的回复'],
] as const)('an annotation that is %s with its task %s has come so far: %s', (status, task, states, hint) => {
  const steps = annotationSteps(annotation({ status, agentTaskStatus: task }))!;
  expect(steps.map(({ state }) => state).join(' ')).toBe(states);
  const shown = steps.find((step) => step.hint && ['active', 'waiting', 'stopped'].includes(step.state));
  expect(shown?.hint ?? '').toContain(hint);
  expect(Boolean(shown)).toBe(hint !== '');
});

test('an annotation that never went to the assistant shows no progress', () => {
  expect(annotationSteps(annotation({}))).toBe(null);
  expect(statusPill('something new').text).toBe('待处理');
});

test.each([
  [undefined, ''],
  ['already_dispatched:t1', '云端助手已在处理这条批注'],
  ['host_offline', '云端助手当前不可用（host_offline）'],
])('the reason %s reads "%s"', (reason, text) => expect(agentSkipText(reason)).toBe(text));

test('times are told from now', () => {
  const now = new Date(2026, 2, 15, 14, 5).getTime();
  const ago = (ms: number) => timeAgoText(new Date(now - ms).toISOString(), now);
  expect([ago(-30_000), ago(3_599_000), ago(7_200_000), timeAgoText('gestern', now)]).toEqual([
    '刚刚',
    '59 分钟前',
    '2 小时前',
    '',
  ]);
  expect(timeAgoText(new Date(now).toISOString(), now + 25 * 3_600_000)).toBe('03/15 14:05');
});

test('a reply answers the last question of the assistant, and only while it waits', () => {
  const replies = ['agent', 'human', 'agent', 'human'].map(
    (authorKind, at) => ({ id: `r${at + 1}`, authorKind }) as AnnotationReplyEntry,
  );
  expect(answeredReply({ status: 'waiting_user' }, replies)).toBe('r3');
  expect(answeredReply({ status: 'pending' }, replies)).toBe(undefined);
  expect(canContinue(annotation({ agentTaskId: 't', agentTaskStatus: 'succeeded' }))).toBe(true);
  expect(canContinue(annotation({ agentTaskId: 't', agentTaskStatus: 'running' }))).toBe(false);
  expect(canContinue(annotation({}))).toBe(false);
});

test('what a reply has set in motion is said', () => {
  const next = { key: 'p/model/fast', label: '栖墨云端 · 云雀' };
  expect(repliedText({ redispachedTaskId: 't' }, next)).toBe('已回复，云端助手正在改用 云雀 继续处理');
  expect(nextModelName({ key: next.key, label: null })).toBe('model');
  expect(modelNameOf('alone')).toBe('alone');
  expect(repliedText({ dispatchSkipReason: 'workspace_agent_disabled' }, null)).toBe(
    '已回复，但未交给云端助手：该空间已关闭云端助手自动处理',
  );
});
