import { expect, test } from 'vitest';
import { centred, mainSize, readBounds, savedPosition } from './window-size';

const none = { width: 0, height: 0 };

test.each([
  ['a common screen', none, [1920, 1040], [1728, 957], [1100, 720]],
  ['a large screen', none, [2560, 1400], [1728, 1080], [1100, 720]],
  ['a laptop', none, [1366, 728], [1360, 728], [1100, 720]],
  ['a screen below the minimum', none, [1280, 680], [1280, 680], [1100, 680]],
  ['saved too small', { width: 900, height: 600 }, [1920, 1040], [1100, 720], [1100, 720]],
  ['saved on a larger screen', { width: 3000, height: 2000 }, [1920, 1040], [1920, 1040], [1100, 720]],
])('main window: %s', (_name, saved, [width, height], size, minimum) => {
  const placed = mainSize(saved, { width: width!, height: height! });
  expect([placed.size.width, placed.size.height]).toEqual(size);
  expect([placed.minimum.width, placed.minimum.height]).toEqual(minimum);
});

test('a saved position counts only where a screen still shows it', () => {
  const displays = [
    { x: 0, y: 0, width: 1920, height: 1080 },
    { x: 1920, y: 200, width: 1280, height: 1024 },
  ];
  const at = (x: number, y: number) => savedPosition({ ...none, x, y, maximized: false }, displays) !== null;
  expect([
    at(-100, -50),
    at(-101, 0),
    at(0, -51),
    at(1919, 1079),
    at(3199, 150),
    at(3200, 300),
    at(1925, 1224),
  ]).toEqual([true, false, false, true, true, false, false]);
  expect(savedPosition({ ...none, x: 5, maximized: false }, displays)).toBeNull();
});

test('a damaged bounds file never reaches the shell', () => {
  const fresh = { x: undefined, y: undefined, width: 0, height: 0, maximized: false };
  for (const text of ['', 'null', '[]', '{"x":"12","width":null,"maximized":"yes"}']) {
    expect(readBounds(text)).toEqual(fresh);
  }
  expect(readBounds('{"x":-8,"y":0,"width":1200.4,"height":800,"maximized":true}')).toEqual({
    x: -8,
    y: 0,
    width: 1200,
    height: 800,
    maximized: true,
  });
});

test('an auxiliary window is centred and leaves its margin free', () => {
  const area = { x: 100, y: 25, width: 1366, height: 729 };
  const margin = { width: 48, height: 48 };
  expect(centred(area, { width: 1600, height: 1040 }, margin)).toEqual({
    x: 124,
    y: 49,
    width: 1318,
    height: 681,
  });
  expect(centred(area, { width: 601, height: 400 }, margin)).toEqual({
    x: 482,
    y: 189,
    width: 601,
    height: 400,
  });
  expect(centred({ ...area, width: 20 }, { width: 601, height: 400 }, margin).width).toBe(1);
});
