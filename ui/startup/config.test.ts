// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { startupConfig } from './config';
import { planLength, readMark } from './screen/logo';
import {
  loadSplashSkin,
  parseSplashSkin,
  SKIN_CHANGE_EVENT,
  SKIN_KRO_ORIGINAL,
  SPLASH_SKINS,
  saveSplashSkin,
} from './skins';

test('a choice is kept and heard in this window; anything else is the default skin', () => {
  const heard = vi.fn();
  window.addEventListener(SKIN_CHANGE_EVENT, (event) => heard((event as CustomEvent).detail));
  saveSplashSkin('kro-skin-whale-fantasy');
  expect(heard).toHaveBeenCalledWith('kro-skin-whale-fantasy');
  expect(loadSplashSkin()).toBe('kro-skin-whale-fantasy');
  expect(['KRO-SKIN-WHALE-FANTASY', '', null, 'toString'].map(parseSplashSkin)).toEqual(
    Array(4).fill('default'),
  );
});

test('only the combined skin is light, waits for its visitor and speaks', () => {
  for (const { skin, accent } of Object.values(SPLASH_SKINS)) {
    const isCombined = skin === SKIN_KRO_ORIGINAL;
    expect(startupConfig(skin)).toMatchObject({
      skin,
      accent,
      theme: isCombined ? 'light' : 'dark',
      requireInteraction: isCombined,
      voice: isCombined,
    });
    expect(startupConfig(skin).voiceSource).toBe(isCombined ? 'tts' : undefined);
  }
});

test('the mark has a line for each stroke of its plan, and its pen comes last', () => {
  const { logoSvg, logoDrawPlan } = startupConfig('default');
  const mark = readMark(logoSvg)!;
  expect(mark.ink).toEqual({ fill: 'none', stroke: 'currentColor', width: '18' });
  expect(mark.lines).toHaveLength(10);
  expect(logoDrawPlan.map(({ i }) => i).sort()).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
  expect(planLength(logoDrawPlan, 10)).toBe(2540);
  expect(planLength([{ i: 0 }, { i: 12, at: 9000 }], 10)).toBe(400);
});
