// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Invoke } from '../state/request';
import {
  boundSkillBlock,
  boundSkillKeys,
  budgetSelectedSkills,
  loadPlanSkillsOff,
  requireHookPlanSkill,
  resolveBoundSkills,
  reviseBoundSkills,
  type SkillLibraryItem,
  savePlanSkillsOff,
} from './skill-binding';

beforeEach(() => localStorage.clear());

const skill = (skillKey: string, length = 100, rest: Partial<SkillLibraryItem> = {}): SkillLibraryItem => ({
  id: `id-${skillKey}`,
  skillKey,
  name: `《${skillKey}》`,
  enabled: true,
  body: '法'.repeat(length),
  ...rest,
});

/** A service with these skills; without any it cannot be reached. */
function service(...items: readonly SkillLibraryItem[]) {
  const spy = vi.fn(async () => {
    if (items.length === 0) throw new Error('断网');
    return { items };
  });
  return { invoke: spy as unknown as Invoke, spy };
}

const HOOK = 'novel-opening-hook';
const AUDIT = 'novel-revision-audit';
const PACING = 'novel-outline-pacing';

test.each([
  [2, [PACING, HOOK]],
  [4, [PACING]],
  [undefined, [PACING]],
])('the scenes of chapter %s bring %j along', (chapter, keys) => {
  expect(boundSkillKeys('scene', { chapter })).toEqual(keys);
});

test('a long method is cut and counted as cut; what no longer fits is named', async () => {
  const { invoke } = service(skill(HOOK, 3001), skill(AUDIT, 2985));
  const { skills, missing } = await resolveBoundSkills(invoke, 'opening');
  expect(skills).toMatchObject([{ key: HOOK, truncated: true, usage: expect.stringContaining('第一章') }]);
  expect(skills[0]!.body).toHaveLength(3016);
  expect(skills[0]!.body.endsWith('法\n…（篇幅所限，后面的内容省略）')).toBe(true);
  expect(missing).toEqual([{ key: AUDIT, reason: '超出本步的 Skill 篇幅' }]);
});

test.each([
  [[skill('x')], 'Skill 库里没有'],
  [[skill(AUDIT, 1, { enabled: false })], '已停用'],
  [[skill(AUDIT, 1, { body: ' \n' })], '正文为空'],
  [[], 'Skill 库读取失败'],
])('a method that cannot come along says why: %#', async (items, reason) => {
  const { skills, missing } = await resolveBoundSkills(service(...items).invoke, 'audit');
  expect([skills, missing]).toEqual([[], [{ key: AUDIT, reason }]]);
});

test('nothing is asked for when nothing is wanted, and nothing comes twice', async () => {
  const { invoke, spy } = service(skill(AUDIT));
  expect(await resolveBoundSkills(invoke, 'audit', { off: true })).toMatchObject({ off: true });
  expect(await resolveBoundSkills(invoke, 'audit', { excluded: [AUDIT] })).toMatchObject({ missing: [] });
  expect(spy).not.toHaveBeenCalled();
  const carried = await resolveBoundSkills(invoke, 'audit', { alreadyIds: [`id-${AUDIT}`] });
  expect(carried).toEqual({ skills: [], missing: [], off: false });
});

test('a revision against the tone of a machine has a budget of its own', async () => {
  const [scrub, humanizer] = ['novel-ai-scrub', 'novel-humanizer-zh'];
  const { invoke } = service(skill(AUDIT, 3000), skill(scrub, 3500), skill(humanizer, 1484));
  const all = await reviseBoundSkills(invoke, { deslop: 'on' });
  expect(all.skills.map(({ key }) => key)).toEqual([AUDIT, scrub, humanizer]);
  expect(all.skills[1]!.usage).toMatch(/^修订轮附加/);
  const alone = await reviseBoundSkills(invoke, { deslop: 'on', autoSkillsOff: true });
  expect(alone).toMatchObject({ off: true, skills: [{ key: scrub }, { key: humanizer }] });
  expect((await reviseBoundSkills(invoke, {})).skills).toHaveLength(1);
  const offline = await reviseBoundSkills(service().invoke, { deslop: 'on', autoSkillsOff: true });
  expect(offline.missing).toEqual([{ key: scrub, reason: 'Skill 库读取失败' }]);
});

test('no plan of hooks is made without its method', async () => {
  const hooks = 'novel-foreshadowing';
  expect(await requireHookPlanSkill(service(skill(hooks)).invoke)).toMatchObject([{ key: hooks }]);
  await expect(requireHookPlanSkill(service(skill(hooks, 1, { enabled: false })).invoke)).rejects.toThrow(
    '「伏笔埋设与回收」Skill 已停用。请检查网络，或联系管理员更新服务端并启用该 Skill。',
  );
});

test('the block names the methods, then carries each', () => {
  const one = { key: 'a', name: '甲', usage: '先看', body: '正文', truncated: false };
  const [heading, , ...rest] = boundSkillBlock([one, { ...one, key: 'b', name: '乙' }]).split('\n');
  expect(heading).toBe('## 本步自动带上的写作方法（栖墨内置 Skill：甲、乙）');
  expect(rest.slice(0, 6)).toEqual(['', '### 甲（@a）', '用法：先看', '', '正文', '']);
  expect(boundSkillBlock([])).toBe('');
});

test('skills that the author picked are never cut: too much is an error', () => {
  const picked = [3001, 3000].map((length, at) => ({ key: `s${at}`, body: '法'.repeat(length) }));
  const { errors, blocking, usedChars } = budgetSelectedSkills(picked);
  expect(errors).toEqual([
    expect.stringMatching(/^Skill s0 占 3001 字，超过单条 3000 字；/),
    expect.stringMatching(/^所选 Skill 共 6001 字，超过总预算 6000 字，/),
  ]);
  expect([blocking, usedChars]).toEqual([true, 6001]);
  expect(budgetSelectedSkills(picked.slice(1))).toMatchObject({ blocking: false, errors: [] });
});

test('a method removed from a plan stays removed until it is taken back', () => {
  savePlanSkillsOff('w', 'p', [HOOK, HOOK]);
  expect([loadPlanSkillsOff('w', 'p'), loadPlanSkillsOff('w', 'q')]).toEqual([[HOOK], []]);
  savePlanSkillsOff('w', 'p', []);
  expect(localStorage).toHaveLength(0);
  localStorage.setItem('nimbra.plan.skillsOff.w.p', '{');
  expect(loadPlanSkillsOff('w', 'p')).toEqual([]);
});
