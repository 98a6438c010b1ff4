import { afterEach, expect, test } from 'vitest';
import { closeLayer, isTopLayer, type LayerKind, layers, nextLayer, openLayer } from './layers';

function open(kind: LayerKind) {
  const layer = nextLayer(kind);
  openLayer(layer);
  return layer;
}

afterEach(() => {
  layers.length = 0;
});

test('drawers stack two apart, a dialog opened over them lies between, and a prompt above all', () => {
  expect(open('dialog').z).toBe(999);
  expect(open('drawer').z).toBe(1000);
  const second = open('drawer');
  expect(second.z).toBe(1002);
  const asked = open('dialog');
  expect(asked.z).toBe(1003);
  expect([isTopLayer(asked), isTopLayer(second)]).toEqual([true, false]);
  expect(open('drawer').z).toBe(1004);
  expect(open('prompt').z).toBe(1200);
});

test('what opens after lower drawers have gone still covers the one that stayed', () => {
  const [first, second, third] = [open('drawer'), open('drawer'), open('drawer')];
  closeLayer(first);
  closeLayer(second);
  expect(isTopLayer(third)).toBe(true);
  expect(open('drawer').z).toBeGreaterThan(third.z);
});

test('a drawer that opens together with the one around it lies above, whichever is registered first', () => {
  const outer = nextLayer('drawer');
  const inner = nextLayer('drawer', outer);
  openLayer(inner);
  openLayer(outer);
  expect(isTopLayer(inner)).toBe(true);
});
