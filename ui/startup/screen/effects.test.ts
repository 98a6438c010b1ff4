// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cfg } from './config';
import { spawn } from './field';
import { hexStream, tracePath } from './information';
import { litTicks } from './reticle';
import { startScreen } from './screen';
import { randomFrom } from './seed';
import { Timeline } from './timeline';
import { Decoder, typeIn } from './type-in';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test.each([
  [1600, 1020, 121],
  [800, 600, 74],
  [1280, 800, 76],
  [2560, 1440, 150],
])('a window of %i × %i gets %i motes, always the same ones', (width, height, count) => {
  const first = spawn(randomFrom('KROBOOT||'), width, height);
  expect(first.motes).toHaveLength(count);
  expect(spawn(randomFrom('KROBOOT||'), width, height)).toEqual(first);
});

test.each([
  ['3', 6],
  [41, 40],
  ['abc', 12],
  [0, 12],
  [25, 25],
])('%s bundles light %i ticks', (bundles, lit) => {
  expect(litTicks(bundles)).toBe(lit);
});

test('the digits run on, and are the same at every start', () => {
  const [one, other] = [hexStream(cfg()), hexStream(cfg())];
  const first = one();
  expect(first).toMatch(/^(([\dA-F]{2} ){13}\n?){12}$/);
  expect(other()).toBe(first);
  expect(one()).not.toBe(first);
});

test('the signal is held at both ends', () => {
  expect(tracePath(3, 1e12)).toMatch(/^M0 23L0 23\.0L8 .*L520 23\.0$/);
});

test('a line flickers in glyphs of its own width until every character is found', () => {
  const host = document.createElement('div');
  const decoder = new Decoder(new Timeline(1));
  const slots = typeIn(host, '书桌 · OK', 10, 'decode');
  expect(slots.map(({ delay }) => delay)).toEqual([0, 10, 20, 30, 40]);
  expect(host.textContent).toMatch(/^[０-９Ａ-Ｆ]{2}\u00a0[\dA-F]\u00a0[\dA-F]{2}$/);
  expect(host.querySelectorAll('.kru-sep')).toHaveLength(1);
  decoder.startDecode(slots);
  vi.advanceTimersByTime(400);
  expect(host.textContent).toBe('书桌\u00a0·\u00a0OK');
  expect(vi.getTimerCount()).toBe(0);
});

test('a skip lets everybody go who waits, and nothing of the story comes after it', async () => {
  const time = new Timeline(2);
  const area = document.createElement('div');
  const [confirmed, later] = [vi.fn(), vi.fn()];
  void time.waitAction(area).then(confirmed);
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }));
  await vi.advanceTimersByTimeAsync(0);
  expect(confirmed).not.toHaveBeenCalled();
  window.dispatchEvent(new KeyboardEvent('keydown', { key: ' ' }));
  await vi.advanceTimersByTimeAsync(0);
  expect(confirmed).toHaveBeenCalledOnce();

  void time.wait(100).then(later);
  await vi.advanceTimersByTimeAsync(50);
  expect(later).toHaveBeenCalledOnce();
  void time.waitAction(area).then(confirmed);
  void time.wait(100).then(later);
  time.end();
  void time.wait(0).then(later);
  await vi.advanceTimersByTimeAsync(1000);
  expect(confirmed).toHaveBeenCalledTimes(2);
  expect(later).toHaveBeenCalledOnce();
});

test('a screen that breaks gives the window free', async () => {
  startScreen();
  expect(document.documentElement.style.overflow).toBe('hidden');
  document.querySelector('.kru-wash')!.remove();
  await vi.advanceTimersByTimeAsync(5000);
  expect(document.querySelector('.kru-root')).toBeNull();
  expect(document.documentElement.style.overflow).toBe('');
});
