import { expect, test } from 'vitest';
import { tensionGeometry, tensionSummary } from './tension';

const point = (ch: number, score: number | null) => ({ ch, score, tone: null, level: 0, thrill: 0 }) as const;
const BOX = { w: 120, h: 120, pad: 10 };

test('the curve breaks at a chapter without a score, which keeps its mark on the axis', () => {
  const points = [point(5, 7), point(1, 0), point(2, 10), point(3, null), point(4, 3.5)];
  const { segments, dots, ticks, bands } = tensionGeometry(points, BOX);
  expect(segments).toEqual(['M10,110 L35,10', 'M85,75 L110,40']);
  expect(dots.map(({ ch, band }) => [ch, band])).toEqual([
    [1, 'low'],
    [2, 'high'],
    [4, 'mid'],
    [5, 'high'],
  ]);
  expect(ticks.map(({ ch }) => ch)).toEqual([1, 2, 3, 4, 5]);
  expect(bands).toEqual([
    { band: 'low', y: 75, h: 35 },
    { band: 'mid', y: 40, h: 35 },
    { band: 'high', y: 10, h: 30 },
  ]);
});

test('only the newest chapters are drawn, with six marks', () => {
  const points = Array.from({ length: 100 }, (_, index) => point(index + 1, 5));
  const { dots, ticks } = tensionGeometry(points, BOX, 21);
  expect(dots).toHaveLength(21);
  expect(ticks.map(({ ch }) => ch)).toEqual([80, 84, 88, 92, 96, 100]);
});

test('a single score is a dot without a line; no chapters are no picture', () => {
  expect(tensionGeometry([point(7, 4)], BOX)).toMatchObject({ segments: [], dots: [{ x: 60 }] });
  expect(tensionGeometry([], BOX)).toEqual({ segments: [], dots: [], bands: [], ticks: [] });
});

test('the average is of the last ten scores, wherever they stand', () => {
  const points = [point(99, null), ...Array.from({ length: 12 }, (_, index) => point(index + 1, index))];
  expect(tensionSummary(points)).toEqual({ latest: { ch: 12, score: 11 }, avg10: 6.5 });
  expect(tensionSummary([point(1, null)])).toEqual({ latest: null, avg10: null });
});
