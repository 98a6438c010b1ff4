// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { clampPoint, type Dock, dockAt, dockByKey, readDock, restPoint, storeDock } from './whale-dock';

const WINDOW = { width: 1200, height: 800 };
const KEY = 'nimbra:kro-whale-position';

beforeEach(() => localStorage.clear());

test.each(['{"side":"middle","y":0}', '{"side":"left","y":1.5}', '{"side":"left"}', 'null', 'x'])(
  'the stored place %s is not taken',
  (stored) => {
    localStorage.setItem(KEY, stored);
    expect(readDock()).toEqual({ side: 'right', y: 1 });
  },
);

test('a dropped widget rests at the nearer side, at the height where it was dropped', () => {
  const dock = dockAt({ x: 100, y: 293 }, WINDOW);
  expect(dock).toEqual({ side: 'left', y: 0.5 });
  storeDock(dock);
  expect(restPoint(readDock(), WINDOW)).toEqual({ x: 10, y: 293 });
  // Its middle lies exactly on the window's.
  expect(dockAt({ x: 505, y: 0 }, WINDOW)).toEqual({ side: 'right', y: 0 });
});

test('a small window keeps the widget inside', () => {
  const narrow = { width: 180, height: 100 };
  expect(restPoint({ side: 'right', y: 1 }, narrow)).toEqual({ x: 0, y: 10 });
  expect(restPoint({ side: 'left', y: 1 }, narrow).x).toBe(10);
  expect(clampPoint({ x: 2000, y: -5 }, WINDOW)).toEqual({ x: 1000, y: 0 });
});

test.each<[string, Dock, Dock | null]>([
  ['ArrowDown', { side: 'left', y: 1 }, { side: 'left', y: 1 }],
  ['ArrowUp', { side: 'left', y: 0.05 }, { side: 'left', y: 0 }],
  ['ArrowRight', { side: 'left', y: 0.3 }, { side: 'right', y: 0.3 }],
  ['Enter', { side: 'left', y: 0.3 }, null],
])('%s moves it from %o to %o', (key, from, to) => {
  expect(dockByKey(from, key)).toEqual(to);
});
