import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { codeOf } from '../../common/errors';
import { Bench } from '../../stand-ins/service/testing';
import { resolveSafe } from '../host/resolve-safe';
import { type LocalOpsTarget, localDelete, localMkdir, localMove } from './local-ops';
import { Desk } from './testing';

const bench = new Bench();
let desk: Desk;

afterEach(async () => {
  await desk.close();
  await bench.remove();
});

/** So few names that most places are used again and again, as files and as folders. */
const NAMES = ['卷一', '卷二', '草稿', '正文'];
const REFUSALS = ['PATH_CONFLICT', 'EEXIST', 'EINVAL', 'ENOTDIR', 'IO_ERROR'];

test.each([3, 24, 27])(
  'folders shuffled without the service keep their files and notes (%i)',
  async (seed) => {
    let state = seed * 7919;
    const random = (below: number) => {
      state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
      return (state >>> 8) % below;
    };
    const somewhere = () =>
      Array.from({ length: 1 + random(3) }, () => NAMES[random(4)]).join('/') + (random(3) ? '.md' : '');
    await bench.start();
    desk = await Desk.open(bench);
    const workspaceId = desk.binding.workspaceId;
    const target: LocalOpsTarget = {
      workspaceId,
      store: desk.store,
      indexer: desk.engine.indexer,
      resolve: (path) => resolveSafe({ root: desk.root }, path),
      trash: async (abs) => {
        rmSync(abs, { recursive: true });
        return null;
      },
    };
    const files = () => Object.entries(desk.disk()).filter(([, digest]) => digest !== 'dir');
    const idOf = (path: string) => bench.service.ctx.catalogue.at(workspaceId, path)?.id;
    const settled = () =>
      vi.waitFor(
        () => {
          desk.engine.retryAll();
          expect(Object.entries(desk.catalogue()).filter(([, digest]) => digest !== 'dir')).toEqual(files());
        },
        { timeout: 60_000, interval: 150 },
      );
    /** Where the catalogue's entries, with all that was noted on them, have to be. */
    let entries: (readonly [string, string | undefined])[] = [];

    const change = async () => {
      const paths = Object.keys(desk.disk());
      const from = paths[random(paths.length)];
      const to = somewhere();
      const isBelow = (path: string) => path === from || path.startsWith(`${from}/`);
      switch (from ? random(8) : 7) {
        case 0:
          await localDelete(target, [from!]);
          entries = entries.filter(([path]) => !isBelow(path));
          return;
        case 1:
          await localMkdir(target, to);
          return;
        case 2:
        case 7:
          if (!existsSync(join(desk.root, to))) await desk.engine.writeLocal(to, `${state}`);
          return;
        default:
          await localMove(target, from!, to);
          entries = entries.map(([path, id]) => [isBelow(path) ? to + path.slice(from!.length) : path, id]);
      }
    };

    for (let i = 0; i < 12; i++) {
      const file = join(desk.root, NAMES[random(4)]!, `${i}.md`);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, `${i}`);
    }
    await desk.engine.start();
    await settled();
    for (let round = 0; round < 3; round++) {
      entries = files().map(([path]) => [path, idOf(path)]);
      const heal = bench.service.fail({ kind: 'offline' });
      for (let i = 0; i < 14; i++) {
        await change().catch((error) => expect(REFUSALS).toContain(codeOf(error)));
        if (random(4) === 0) await wait(random(2000));
      }
      heal();
      await settled();
      expect(entries.map(([path]) => [path, idOf(path)])).toEqual(entries);
    }
  },
);
