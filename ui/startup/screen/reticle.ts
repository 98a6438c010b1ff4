import { clamp, type RuntimeConfig } from './config';
import { element, svg } from './elements';
import type { Stage } from './stage';

const CENTRE = 200;

/** A point on a circle, in degrees clockwise from twelve o'clock. */
function pointAt(radius: number, degrees: number) {
  const angle = (degrees * Math.PI) / 180;
  return { x: CENTRE + radius * Math.sin(angle), y: CENTRE - radius * Math.cos(angle) };
}

/** An arc that runs clockwise; an end before its start lies one turn further. */
function arc(radius: number, from: number, to: number, classes: string) {
  const until = to < from ? to + 360 : to;
  const [start, end] = [pointAt(radius, from), pointAt(radius, until)];
  const isLong = until - from > 180 ? 1 : 0;
  const d = `M${start.x} ${start.y}A${radius} ${radius} 0 ${isLong} 1 ${end.x} ${end.y}`;
  return { path: svg('path', { d, class: classes, 'stroke-linecap': 'round' }), start, end };
}

const dot = ({ x, y }: { x: number; y: number }, r: number, classes: string) =>
  svg('circle', { cx: x, cy: y, r, class: classes });

const circle = (classes: string, more = {}) =>
  svg('circle', { cx: CENTRE, cy: CENTRE, r: 150, class: classes, ...more });

function tick(turn: number, from: number, to: number, classes: string) {
  const [inner, outer] = [pointAt(from, turn * 360), pointAt(to, turn * 360)];
  const [x1, y1, x2, y2] = [inner.x, inner.y, outer.x, outer.y].map((value) => value.toFixed(2));
  return svg('line', { x1: x1!, y1: y1!, x2: x2!, y2: y2!, class: classes });
}

/** How many ticks of the data ring are lit. */
export function litTicks(bundleCount: unknown): number {
  const count = Number(bundleCount);
  return count ? clamp(count, 6, 40) : 12;
}

const group = (classes: string, content: readonly Node[]) => svg('g', { class: classes }, content);

/** The rings around the status line. */
export function reticle({ part }: Stage, { facts }: RuntimeConfig): void {
  const outer = arc(150, 215, 505, 'kru-ring-a');
  const inner = arc(104, 200, 490, 'kru-ring-b');
  const lit = litTicks(facts.bundleCount);
  const ticks = Array.from({ length: 48 }, (_, at) => {
    const isMajor = at % 4 === 0;
    const made = tick(at / 48, 133, isMajor ? 143 : 138, isMajor ? 'kru-tick kru-tick-major' : 'kru-tick');
    made.style.animationDelay = `${at * 32}ms`;
    return made;
  });
  const data = Array.from({ length: 40 }, (_, at) =>
    tick(at / 40, 112, at < lit ? 120 : 116, at < lit ? 'kru-tick-data kru-lit' : 'kru-tick-data'),
  );
  const markers = [
    { x: 152, y: 132 },
    { x: 252, y: 268 },
    { x: 278, y: 150 },
  ].map((at) => dot(at, 2, 'kru-dot-o'));
  part('kru-reticle').append(
    svg('svg', { viewBox: '0 0 400 400', class: 'kru-rings' }, [
      group('kru-ret-rot-a', [outer.path, dot(outer.end, 7, 'kru-dot-a')]),
      group('kru-ret-rot-b', [inner.path, dot(inner.start, 4, 'kru-dot-b')]),
      group('', [arc(62, 118, 242, 'kru-bracket').path, arc(62, 298, 62, 'kru-bracket').path, ...markers]),
      group('kru-ret-ticks', ticks),
      group('kru-ret-data', data),
      circle('kru-ret-comet', { pathLength: 100, 'stroke-dasharray': '8 92' }),
      circle('kru-ping'),
    ]),
    element('kru-ret-scan'),
  );
}
