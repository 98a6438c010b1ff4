import { expect, test } from 'vitest';
import { LADDER_PATH } from '../book/layout';
import { makeCore, makeRun, WS } from './testing';

/** The jobs are loaded when the first of them begins. */
const QUOTE = '他踏入了炼气之境';
const LADDER = '## 力量（P）\n- P1 · 凡人\n- P2 · 炼气\n## 角色\n- 林风 · 定位：主角';

test('a summary that cannot be written holds up none of the others, and is written when the run goes on', async () => {
  let isLocked = true;
  const core = makeCore({
    'file:write': ({ path, text }: { path: string; text: string }) => {
      if (isLocked && path === 's1.md') throw new Error('文件被占用');
      core.files.set(path, text);
      return { ok: true };
    },
  });
  const chapters = [1, 2].map((chapter) => ({
    chapter,
    growth: { positions: { P: 'P2' } },
    evidence: { positions: QUOTE },
  }));
  core.files.set(LADDER_PATH, LADDER).set('r.json', JSON.stringify({ chapters }));
  for (const ch of [1, 2]) core.files.set(`${ch}.md`, `${QUOTE}。`).set(`s${ch}.md`, '## 摘要\n雨。\n');
  const batch = { kind: 'growth-batch', status: 'done', resultPath: 'r.json', chapters: [1, 2] } as const;
  const targets = [1, 2].map((ch) => ({ ch, bodyPath: `${ch}.md`, summaryPath: `s${ch}.md` }));
  const engine = core.open(
    makeRun([batch, { kind: 'growth-apply' }], {
      mode: 'backfill',
      backfill: { targets, skip: [], tail: 3 },
    }),
  );
  engine.resume(WS);
  await expect.poll(() => core.run().pause?.message ?? '').toContain('第 1 章的成长记录没能写进摘要文件');
  expect(core.notices.map(({ title }) => title)).toEqual(['补成长阶梯暂停了']);
  expect(core.files.get('s2.md')).toContain('## 成长');

  isLocked = false;
  engine.resume(WS);
  await expect.poll(() => core.run().state).toBe('done');
  expect(core.files.get('s1.md')).toContain('## 成长');
  expect(core.files.get('s2.md')!.match(/## 成长/g)).toHaveLength(1);
});
