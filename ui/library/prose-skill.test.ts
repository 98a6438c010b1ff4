// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { ProseSkillReply } from '../../common/records/library';
import { saveBookProfile } from '../book/book-profile';
import type { Invoke } from '../state/request';
import { loadProseSkill, loadProseState, proseBlock, resetProseSkillCache } from './prose-skill';

const ON: ProseSkillReply = {
  enabled: true,
  skillKey: 'human-writing',
  name: '人味写作',
  version: '1.1.0',
  source: 'builtin',
  usage: '写正文时遵守',
  text: '少用套话',
  checker: 'human-writing@1.1.0',
};

let now = 0;
const clock = () => now;
const answers = vi.fn<(channel: string, arg: unknown) => Promise<ProseSkillReply>>();
const ask = () => loadProseState(answers as unknown as Invoke, 'w', 'write', clock);

beforeEach(() => {
  resetProseSkillCache();
  answers.mockReset().mockResolvedValue(ON);
  now = 0;
});

test('the service hears of a changed setting before it is asked for the skill', async () => {
  const asked: string[] = [];
  const invoke = (async (channel: string, arg: unknown) => {
    asked.push(channel);
    return { 'bookprofile:list': { items: [] }, 'bookprofile:put': { item: arg } }[channel] ?? ON;
  }) as Invoke;
  saveBookProfile('v', { proseSkill: 'off' });
  await loadProseState(invoke, 'v', 'write', clock);
  await loadProseState(invoke, 'v', 'revise', clock);
  expect(asked).toEqual([
    'bookprofile:list',
    'bookprofile:put',
    'writing:prose-skill',
    'writing:prose-skill',
  ]);
});

test('an answer holds ten minutes, a failure one, and a changed profile asks again', async () => {
  await Promise.all([ask(), ask()]);
  now = 599_999;
  expect(await ask()).toMatchObject({ kind: 'on', block: { text: '少用套话' } });
  expect(answers).toHaveBeenCalledTimes(1);

  answers.mockRejectedValueOnce(new Error('断网'));
  now = 600_000;
  expect(await ask()).toEqual({ kind: 'unavailable' });
  now += 59_999;
  expect(await ask()).toEqual({ kind: 'unavailable' });
  now += 1;
  expect(await ask()).toMatchObject({ kind: 'on' });
  expect(answers).toHaveBeenCalledTimes(3);

  saveBookProfile('w', { proseSkill: 'off' });
  answers.mockResolvedValue({ enabled: false, reason: 'OFF', skillKey: null });
  expect(await ask()).toEqual({ kind: 'off', reason: 'OFF', skillKey: '' });
});

test('an answer to the settings before a change does not count after it', async () => {
  let arrive = (_: ProseSkillReply) => {};
  answers.mockReturnValueOnce(new Promise((resolve) => (arrive = resolve)));
  const early = ask();
  saveBookProfile('w', { proseSkill: 'off' });
  answers.mockResolvedValue({ enabled: false, reason: 'OFF' });
  const late = ask();
  arrive(ON);
  expect([(await early).kind, (await late).kind, (await ask()).kind]).toEqual(['on', 'off', 'off']);
});

test('without a book the question names none, and an unknown checker is left out', async () => {
  answers.mockResolvedValue({ ...ON, checker: 'human-writing@2.0.0' });
  const block = await loadProseSkill(answers as unknown as Invoke, null, 'revise');
  expect(answers).toHaveBeenCalledWith('writing:prose-skill', { stage: 'revise' }, { background: true });
  expect(block).toMatchObject({ checker: null, stage: 'revise' });
  expect(proseBlock(block!, 'revise')).toBe(
    '## 修订时的文笔规则（人味写作 1.1.0）\n写正文时遵守\n\n少用套话',
  );
  expect(proseBlock({ ...block!, source: 'user', version: '' }, 'write')).toMatch(
    /^## 正文文笔（人味写作，你自己的写作 Skill）\n/,
  );
});
