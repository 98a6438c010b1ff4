import { expect, test } from 'vitest';
import { edgePath } from './edge-path';

const node = (name: string, x: number, y: number) =>
  ({ name, tier: 'support', known: true, x, y, r: 16, degree: 1 }) as const;
const nodes = [node('温老', 320, 30), node('顾三娘', 320, 120), node('林舟', 320, 220)];
const edge = { a: '林舟', b: '温老', x1: 320, y1: 220, x2: 320, y2: 30 } as Parameters<typeof edgePath>[0];

test('a relation is not drawn through somebody else, and passes on the side of its label', () => {
  const bentTo = (label: number) => {
    const [, x, y] = /Q(\S+) (\S+) /.exec(edgePath(edge, nodes, { x: label, y: 120 }))!.map(Number);
    // Halfway along the curve, which is where the other one stands.
    return [(320 + x! + 320 + x!) / 4, (220 + 2 * y! + 30) / 4];
  };
  expect(bentTo(380)[0]).toBeGreaterThan(320 + 16);
  expect(bentTo(260)[0]).toBeLessThan(320 - 16);
  expect(edgePath(edge, [nodes[0]!, nodes[2]!], { x: 320, y: 120 })).toBe('M320 220L320 30');
});
