import { inflateSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { aggregatePhase, generateTrayPng } from './tray-state';

test('the phase that needs the user most wins', () => {
  expect(aggregatePhase(['indexing', 'error'], true)).toBe('error');
  expect(aggregatePhase(['error', 'blocked'], true)).toBe('error');
  expect(aggregatePhase(['idle', 'paused', 'scanning'], true)).toBe('scanning');
  expect(aggregatePhase(['idle', 'paused'], true)).toBe('paused');
  expect(aggregatePhase([], true)).toBe('idle');
  expect(aggregatePhase([], false)).toBe('offline');
});

test('the dot is a valid picture: a disc of 112 solid and 12 soft pixels', () => {
  const png = generateTrayPng('#4ade80');
  expect([png.readUInt32BE(16), png.readUInt32BE(20), ...png.subarray(24, 29)]).toEqual([
    16, 16, 8, 6, 0, 0, 0,
  ]);
  const rows = inflateSync(png.subarray(41, 41 + png.readUInt32BE(33)));
  const pixels = Array.from({ length: 256 }, (_, at) => {
    const start = (at >> 4) * 65 + 1 + (at & 15) * 4;
    return rows.readUInt32BE(start);
  });
  const alphas = pixels.map((pixel) => pixel & 0xff);
  const count = (alpha: number) => alphas.filter((one) => one === alpha).length;
  expect([count(255), count(244), count(162), count(0)]).toEqual([112, 8, 4, 132]);
  expect(pixels.every((pixel) => pixel === 0 || pixel >>> 8 === 0x4ade80)).toBe(true);
});
