import { expect, test } from 'vitest';
import { placePopover } from './popover-place';

const view = { width: 1000, height: 800 };
const at = (top: number, left = 100) => ({ left, top, bottom: top + 30 });
const panel = { width: 300, height: 200, prefer: 'down' } as const;

test.each([
  ['below when it fits', at(100), panel, { placement: 'down', left: 100, top: 136, maxHeight: 656 }],
  [
    'above when only that has room',
    at(700),
    panel,
    { placement: 'up', left: 100, bottom: 106, maxHeight: 686 },
  ],
  [
    'on the roomier side when neither has enough',
    at(500),
    { ...panel, height: 900 },
    { placement: 'up', left: 100, bottom: 306, maxHeight: 486 },
  ],
  [
    'on the preferred side when both are equally short',
    at(385),
    { ...panel, height: 900 },
    { placement: 'down', left: 100, top: 421, maxHeight: 371 },
  ],
  [
    'upwards when asked to',
    at(400),
    { ...panel, prefer: 'up' },
    { placement: 'up', left: 100, bottom: 406, maxHeight: 386 },
  ],
] as const)('opens %s', (_, trigger, wish, place) => {
  expect(placePopover(trigger, view, wish)).toEqual(place);
});

test('keeps a margin to the edges, and to the left one when it is wider than the window', () => {
  expect(placePopover(at(100, 900), view, panel).left).toBe(692);
  expect(placePopover(at(100, 2), view, panel).left).toBe(8);
  expect(placePopover(at(100), view, { ...panel, width: 1200 }).left).toBe(8);
});
