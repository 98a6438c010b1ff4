/** Finds room for the labels on the lines of a relation graph. */

import type { DrawnEdge, Point, RelationGraph, RelationNode } from './relation-graph';

interface Box {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

/** The box of a line of text that stands centred on a point. */
const textBox = ({ x, y }: Point, width: number): Box => ({
  left: x - width / 2,
  right: x + width / 2,
  top: y - 14,
  bottom: y + 6,
});

const widthOf = (text: string, character: number) => [...text].length * character + 8;

const overlap = (a: Box, b: Box): number => {
  const width = Math.min(a.right, b.right) - Math.max(a.left, b.left);
  const height = Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top);
  return width > 0 && height > 0 ? width * height : 0;
};

function nodeBoxes({ name, x, y, r }: RelationNode): Box[] {
  const room = r + 4;
  const circle = { left: x - room, right: x + room, top: y - room, bottom: y + room };
  return [circle, textBox({ x, y: y + r + 16 }, widthOf(name, 12))];
}

/** How far along the line, and how far beside it; the best places first. */
const FRACTIONS = [0.5, 0.35, 0.65, 0.2, 0.8];
const OFFSETS = [0, 18, -18, 34, -34, 50, -50];
/** A label stands on its line, not across it. */
const LIFT = 5;
const MARGIN = 4;

function candidates({ x1, y1, x2, y2 }: DrawnEdge): Point[] {
  const [dx, dy] = [x2 - x1, y2 - y1];
  const length = Math.hypot(dx, dy) || 1;
  return FRACTIONS.flatMap((along) =>
    OFFSETS.map((beside) => ({
      x: x1 + dx * along - (dy / length) * beside,
      y: y1 + dy * along + (dx / length) * beside - LIFT,
    })),
  );
}

/** Where each label stands, in the order of the edges. */
export function layoutEdgeLabels({ nodes, edges, width, height }: RelationGraph): Point[] {
  const taken = nodes.flatMap(nodeBoxes);
  const isInside = ({ left, right, top, bottom }: Box) =>
    left >= MARGIN && top >= MARGIN && right <= width - MARGIN && bottom <= height - MARGIN;
  return edges.map((edge) => {
    const labelWidth = widthOf(edge.label, 11);
    const places = candidates(edge);
    let best = places[0]!;
    let least = Number.POSITIVE_INFINITY;
    for (const place of places) {
      const box = textBox(place, labelWidth);
      if (!isInside(box)) continue;
      const covered = taken.reduce((sum, other) => sum + overlap(box, other), 0);
      if (covered < least) [best, least] = [place, covered];
      if (covered === 0) break;
    }
    taken.push(textBox(best, labelWidth));
    return best;
  });
}
