import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { chapterAuditPath, chapterPathIn, chapterSummaryPath, pad3 } from '../../common/chapter-review';
import { chapterOfPath } from '../../common/chapters';
import { nameOf } from '../../common/paths';
import type { TreeNode } from '../../common/records/node';
import { Bench } from '../../stand-ins/service/testing';
import { localDelete, localMove } from '../sync/local-ops';
import { Desk } from '../sync/testing';
import type { HostedWorkspace } from './hosted-workspace';
import type { HostDeps } from './verb';
import { localOpsOf } from './verbs';

let bench: Bench;
let desk: Desk;
const failures: string[] = [];
beforeEach(async () => {
  bench = new Bench();
  await bench.start();
  desk = await Desk.open(bench);
  failures.length = 0;
});
afterEach(async () => {
  await desk.close();
  await bench.remove();
});

const at = (path: string) => join(desk.root, path);

const ops = () => {
  const { store, engine } = desk;
  const fileOf = (path: string): TreeNode => ({ id: '', type: 'file', path, name: nameOf(path) });
  const deps: Partial<HostDeps> = {
    store,
    manuscriptContext: async (id) => ({ tree: store.indexedFiles(id).map(fileOf) }),
    trash: async (abs) => {
      rmSync(abs);
      return null;
    },
    log: (message) => failures.push(message),
  };
  const { workspaceId, localRoot: root, indexer } = engine;
  return localOpsOf(deps as HostDeps, { workspaceId, root, indexer } as HostedWorkspace);
};
const renew = () => desk.renew({ onScanned: () => void ops().follow!() });

interface Hands {
  move(from: string, to: string): unknown;
  remove(path: string): unknown;
}
const inCatalogue: Hands = {
  move: (from, to) => localMove(ops(), from, to),
  remove: (path) => localDelete(ops(), [path]),
};
const byHand: Hands = {
  move: (from, to) => renameSync(at(from), at(to)),
  remove: (path) => rmSync(at(path)),
};

const WAYS: readonly [string, Hands, (deed: () => Promise<void>) => Promise<void>][] = [
  ['in the catalogue', inCatalogue, (deed) => deed()],
  ['in the file manager', byHand, (deed) => deed()],
  [
    'while the application is closed',
    byHand,
    async (deed) => {
      await desk.engine.stop();
      await deed();
      await renew().start();
    },
  ],
];

const SETTLED = ['甲', '乙', '丙', '丁', '戊'];
const NAMES = [...SETTLED, '新', '序'];

/** What a writer does one after another: a chapter's name and the number that it gets; null deletes it. */
type Step = readonly [name: string, chapter: number | null];
const BY_NUMBER: readonly (readonly Step[])[] = [
  [
    ['戊', 6],
    ['丁', 5],
    ['丙', 4],
    ['新', 3],
  ],
  [
    ['甲', 99],
    ['乙', 1],
    ['甲', 2],
  ],
  [
    ['乙', null],
    ['甲', 1],
    ['新', 2],
    ['丙', 3],
    ['丁', 4],
    ['戊', 5],
  ],
];
/** Where titles tell chapters apart, two may have one number for a while, and their headings change along. */
const BY_TITLE: typeof BY_NUMBER = [
  ...BY_NUMBER,
  [
    ['序', 1],
    ['甲', 2],
    ['新', 3],
    ['丙', 4],
    ['丁', 5],
    ['戊', 6],
  ],
];

const textOf = (name: string) => `${name}的正文${'。'.repeat(NAMES.indexOf(name))}`;

const chapterTaskPath = (chapter: number) => `写作任务/第${pad3(chapter)}章-任务.json`;

const headed = (name: string, chapter: number) => `# 第${chapter}章 ${name}\n\n${textOf(name)}`;

function settle(name: string, chapter: number, path: string): void {
  const summary = `# 第 ${chapter} 章结算\n- 文件：\`${path}\`\n## 摘要\n${name}的事`;
  writeFileSync(at(chapterSummaryPath(chapter)), summary);
  writeFileSync(at(chapterAuditPath(chapter)), JSON.stringify({ chapter, about: name }));
}

/** Under which number the summary and the audit of each chapter lie. */
function found(): Record<string, number> {
  const numbers = readdirSync(at('章节结算')).flatMap((name) => chapterOfPath(name) ?? []);
  return Object.fromEntries(
    numbers.map((chapter) => {
      const summary = readFileSync(at(chapterSummaryPath(chapter)), 'utf8');
      const about = /^(.)的事$/m.exec(summary)![1]!;
      expect(summary).toContain(`# 第 ${chapter} 章结算`);
      expect(readFileSync(at(chapterPathIn(summary)!), 'utf8')).toContain(textOf(about));
      const audit = JSON.parse(readFileSync(at(chapterAuditPath(chapter)), 'utf8'));
      expect(audit).toEqual({ chapter, about });
      return [about, chapter];
    }),
  );
}

describe.each(WAYS)('chapters that get other numbers %s', (_, hands, during) => {
  test.each([
    ['numbers alone', BY_NUMBER],
    ['titles', BY_TITLE],
  ])('and have %s keep what was made of them', async (_, deeds) => {
    const pathOf = (name: string, chapter: number) =>
      `正文/第${pad3(chapter)}章${deeds === BY_TITLE ? `_${name}` : ''}.md`;
    for (const dir of ['正文', '章节结算', '写作任务']) mkdirSync(at(dir));
    const numbers = new Map(SETTLED.map((name, index) => [name, index + 1]));
    for (const [name, chapter] of numbers) {
      writeFileSync(at(pathOf(name, chapter)), textOf(name));
      settle(name, chapter, pathOf(name, chapter));
    }
    const followed = () =>
      vi.waitFor(
        async () => {
          await desk.engine.tick();
          const settled = [...numbers].filter(([name]) => SETTLED.includes(name));
          expect(found()).toEqual(Object.fromEntries(settled));
          expect(Object.keys(desk.catalogue()).sort()).toEqual(Object.keys(desk.disk()).sort());
          expect(desk.engine.snapshot()).toMatchObject({ phase: 'idle', queueLength: 0 });
        },
        { timeout: 20_000, interval: 50 },
      );
    writeFileSync(at(chapterTaskPath(6)), '{}');
    await renew().start();
    await followed();
    for (const steps of deeds) {
      await during(async () => {
        for (const [name, chapter] of steps) {
          const old = numbers.get(name);
          if (chapter === null) {
            await hands.remove(pathOf(name, old!));
            numbers.delete(name);
            continue;
          }
          const path = pathOf(name, chapter);
          if (old !== undefined) await hands.move(pathOf(name, old), path);
          if (old === undefined || deeds === BY_TITLE) writeFileSync(at(path), headed(name, chapter));
          numbers.set(name, chapter);
        }
      });
      await followed();
    }
    // The chapter after the last one is planned still.
    const next = Math.max(...numbers.values()) + 1;
    expect(existsSync(at(chapterTaskPath(next)))).toBe(true);
    // What was made of the deleted one is still there.
    expect(readFileSync(at('章节结算/旧章资料/第001章/摘要.md'), 'utf8')).toContain('乙的事');
    expect(failures).toEqual([]);
  });
});

test('a side file that could not follow at once follows later, and keeps no other one from its way', async () => {
  for (const dir of ['正文', '章节结算', '写作任务']) mkdirSync(at(dir));
  const pathOf = (chapter: number) => `正文/第${pad3(chapter)}章.md`;
  for (const [index, name] of ['甲', '乙'].entries()) {
    writeFileSync(at(pathOf(index + 1)), textOf(name));
    settle(name, index + 1, pathOf(index + 1));
  }
  await renew().start();
  await vi.waitFor(() => expect(desk.store.indexedFiles(desk.engine.workspaceId)).toHaveLength(6), 20_000);
  // Nothing can be put there.
  writeFileSync(at('章节结算/旧章资料'), '');
  await localDelete(ops(), [pathOf(1)]);
  await localMove(ops(), pathOf(2), pathOf(1));
  const audit = () => JSON.parse(readFileSync(at(chapterAuditPath(1)), 'utf8'));
  const summary = () => readFileSync(at(chapterSummaryPath(1)), 'utf8');
  expect([audit().about, summary()]).toEqual(['乙', expect.stringContaining('甲的事')]);
  expect(failures).toHaveLength(1);
  rmSync(at('章节结算/旧章资料'));
  await ops().follow!();
  expect(summary()).toContain('乙的事');
  expect(readFileSync(at('章节结算/旧章资料/第001章/摘要.md'), 'utf8')).toContain('甲的事');
});
