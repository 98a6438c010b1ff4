import { factText, type RuntimeConfig } from './config';
import { element, svg } from './elements';
import { hashFact, nextState, seedOf, visualHash } from './seed';
import type { Stage } from './stage';
import type { Timeline } from './timeline';

/** The first act: the mark and the names on black. */
export function blackStage({ part }: Stage, config: RuntimeConfig, mark: Node): void {
  part('kru-black-inner').append(
    mark,
    element('kru-black-zh', [config.orgZh]),
    element('kru-black-en', [config.orgEn]),
    element('kru-black-sub', [config.orgSub]),
  );
}

/** Left, top, width and height in percent, and how far away the panel is. */
const PANELS = [
  [60, 2, 16, 96, 'kru-wm-far'],
  [78, 2, 16, 96, 'kru-wm-mid'],
  [96, 2, 16, 96, 'kru-wm-mid'],
  [5, 2, 10, 50, 'kru-wm-near'],
] as const;

export function watermark({ part }: Stage): void {
  part('kru-watermark').append(
    ...PANELS.map(([left, top, width, height, depth]) => {
      const panel = element(`kru-wm ${depth}`);
      Object.assign(panel.style, {
        left: `${left}%`,
        top: `${top}%`,
        width: `${width}%`,
        height: `${height}%`,
      });
      return panel;
    }),
  );
}

export function slatsAndMeta({ part }: Stage, { facts }: RuntimeConfig, time: Timeline, steps: number): void {
  part('kru-slats').append(...Array.from({ length: steps + 1 }, () => element('kru-slat')));
  part('kru-meta-1').textContent = `REV ${factText(facts.version)} · ${factText(facts.profile)} PROFILE`;
  const paintClock = () => {
    part('kru-meta-2').textContent = new Date().toLocaleTimeString('zh-CN', { hourCycle: 'h23' });
  };
  paintClock();
  time.every(1000, paintClock);
}

const TRACE_WIDTH = 520;

/** The points of the signal at a time; both ends lie on the baseline. */
export function tracePath(phase: number, time: number): string {
  const drift = 0.00034 * time;
  let path = 'M0 23';
  for (let x = 0; x <= TRACE_WIDTH; x += 8) {
    const wave =
      5 * Math.sin(0.035 * x + phase + drift) + 3 * Math.sin(0.011 * x + 1.7 * phase - 0.62 * drift);
    path += `L${x} ${(23 + wave * Math.sin((Math.PI * x) / TRACE_WIDTH)).toFixed(1)}`;
  }
  return path;
}

const line = (x1: number, y1: number, x2: number, y2: number, name: string) =>
  svg('line', { x1, y1, x2, y2, class: name });

export function trace({ part }: Stage, { facts }: RuntimeConfig, time: Timeline): void {
  const phase = (visualHash(hashFact(facts)) % 628) / 100;
  const signal = svg('path', { class: 'kru-trace-line', d: tracePath(phase, 0) });
  const ticks = Array.from({ length: 21 }, (_, at) => line(at * 26, 19, at * 26, 27, 'kru-trace-tick'));
  part('kru-trace').append(
    svg('svg', { viewBox: `0 0 ${TRACE_WIDTH} 46` }, [
      line(0, 23, TRACE_WIDTH, 23, 'kru-trace-base'),
      ...ticks,
      signal,
      line(0, 2, 0, 44, 'kru-trace-cursor'),
    ]),
  );
  time.every(90, () => signal.setAttribute('d', tracePath(phase, Date.now())));
}

const CHECKS = [
  ['PROFILE', 'profile'],
  ['BUNDLES', 'bundleCount'],
  ['MODEL', 'model'],
  ['SANDBOX', 'sandbox'],
  ['SESSIONS', 'sessions'],
] as const;

export function checks({ part }: Stage, { facts }: RuntimeConfig): void {
  part('kru-checks').append(
    element('kru-checks-h', ['SELF-CHECK / ', element('kru-live', ['LIVE'], 'span')]),
    ...CHECKS.map(([key, fact]) =>
      element('kru-check', [
        element('kru-check-k', [key]),
        element('kru-check-v', [factText(facts[fact])]),
        element('kru-check-dot'),
      ]),
    ),
  );
}

/** Row or slat `active` is under way, those before it are done. */
export function markStep(rows: Iterable<Element>, active: number): void {
  [...rows].forEach((row, at) => {
    row.classList.toggle('kru-on', at + 1 === active);
    row.classList.toggle('kru-past', at + 1 < active);
  });
}

const HEX_LINES = 12;
const HEX_DIGITS = 26;

/** An endless stream of digits that is the same for the same facts. */
export function hexStream({ facts }: RuntimeConfig): () => string {
  let state = visualHash(seedOf(facts, facts.model, facts.bundleCount));
  let count = 0;
  const digit = () => {
    state = nextState(state, count);
    count += 1;
    return '0123456789ABCDEF'[state >>> 28]!;
  };
  const pair = () => `${digit()}${digit()} `;
  const row = () => Array.from({ length: HEX_DIGITS / 2 }, pair).join('');
  return () => Array.from({ length: HEX_LINES }, row).join('\n');
}

/** Starts the stream; answers the operation that stops it. */
export function startHex({ part }: Stage, config: RuntimeConfig, time: Timeline): () => void {
  const layer = part('kru-hex');
  const paint = hexStream(config);
  const repaint = () => {
    layer.textContent = paint();
  };
  repaint();
  layer.classList.add('kru-in');
  return time.every(110, repaint);
}
