import { afterEach, expect, test } from 'vitest';
import { closeLayer, isTopLayer, layers, openLayer } from './layers';

afterEach(() => {
  for (const layer of [...layers]) closeLayer(layer);
});

test('drawers stack two apart, a dialog opened over them lies on top, and a prompt above all', () => {
  expect(openLayer('dialog').z).toBe(999);
  expect(openLayer('drawer').z).toBe(1000);
  const second = openLayer('drawer');
  expect(second.z).toBe(1002);
  const asked = openLayer('dialog');
  expect(asked.z).toBe(1002);
  expect([isTopLayer(asked), isTopLayer(second)]).toEqual([true, false]);
  expect(openLayer('prompt').z).toBe(1200);
});

test('what opens after lower drawers have gone still covers the one that stayed', () => {
  const [first, second, third] = [openLayer('drawer'), openLayer('drawer'), openLayer('drawer')];
  closeLayer(first);
  closeLayer(second);
  expect(isTopLayer(third)).toBe(true);
  expect(openLayer('drawer').z).toBeGreaterThanOrEqual(third.z);
});
