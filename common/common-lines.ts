/** Texts that differ in more lines than this count as rewritten; the search takes the square of it. */
const MAX_DIFFERENCES = 2000;

/**
 * The lines that an edit left alone: pairs of positions with equal text, ascending on both sides, as many as there can
 * be. Myers' greedy search along the diagonals k = x - y, fast for long texts with few changes.
 */
export function commonLines(before: readonly string[], after: readonly string[]): [number, number][] {
  const limit = Math.min(before.length + after.length, MAX_DIFFERENCES);
  const zero = limit + 1;
  /** How far the search got on each diagonal, and what that was before each round. */
  const reached = new Int32Array(2 * limit + 3);
  const rounds: Int32Array[] = [];
  for (let round = 0; round <= limit; round++) {
    rounds.push(reached.slice(zero - round - 1, zero + round + 2));
    for (let k = -round; k <= round; k += 2) {
      let { x } = enter(reached, zero, k, round);
      while (x < before.length && x - k < after.length && before[x] === after[x - k]) x++;
      reached[zero + k] = x;
      if (x >= before.length && x - k >= after.length) return walkBack(rounds, x, k);
    }
  }
  return [];
}

/** One more difference leads onto diagonal `k`: a line dropped from `before`, or one added in `after`. */
function enter(reached: Int32Array, zero: number, k: number, round: number) {
  const dropped = reached[zero + k - 1]!;
  const added = reached[zero + k + 1]!;
  return k === -round || (k !== round && dropped < added)
    ? { x: added, previous: { x: added, k: k + 1 } }
    : { x: dropped + 1, previous: { x: dropped, k: k - 1 } };
}

function walkBack(rounds: readonly Int32Array[], endX: number, endK: number): [number, number][] {
  const pairs: [number, number][] = [];
  let at = { x: endX, k: endK };
  for (let round = rounds.length - 1; round >= 0; round--) {
    const { x: start, previous } = enter(rounds[round]!, round + 1, at.k, round);
    for (let x = at.x - 1; x >= start; x--) pairs.push([x, x - at.k]);
    at = previous;
  }
  return pairs.reverse();
}
