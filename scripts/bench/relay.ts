import { readFileSync } from 'node:fs';
import { splitLines } from '../../common/text';
import { decodeText } from '../../core/disk/text-file';
import { HostDesk } from '../../core/host/testing';
import { Bench } from '../../stand-ins/service/testing';
import type { Figure } from './figure';

const SIZE = 19_999_000;
const ROUNDS = 5;
const SENTENCE = '　　雨是后半夜才停的，檐下的水一滴一滴落进青石缸里。';

/** A book of one file, as long as other devices may read one. */
function bookOf(bytes: number): string {
  const lines: string[] = [];
  for (let left = bytes; left > 0; left -= Buffer.byteLength(lines.at(-1)!) + 1) {
    lines.push(`${lines.length}${SENTENCE}`);
  }
  return lines.slice(0, -1).join('\n');
}

/** The quickest of some rounds, in milliseconds. */
async function timeOf(work: () => unknown): Promise<number> {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    await work();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}

export default async function relay(): Promise<Figure[]> {
  const bench = new Bench();
  await bench.start();
  const desk = await HostDesk.open(bench);
  try {
    const text = bookOf(SIZE);
    desk.write('全书.md', text);
    const far = await timeOf(async () => {
      const slices: string[] = [];
      for (let fromLine = 1, isMore = true; isMore; ) {
        const { content, result } = await desk.ask({ verb: 'readText', path: '全书.md', args: { fromLine } });
        slices.push(content.toString('utf8'));
        fromLine += Number(result.sliceLines);
        isMore = fromLine <= Number(result.totalLines);
      }
      if (slices.join('\n') !== text) throw new Error('The text came back changed.');
    });
    const near = await timeOf(() => splitLines(decodeText(readFileSync(desk.abs('全书.md'))).text).length);
    return [
      {
        name: 'reading a text of 20 MB through the relay against reading and decoding it here',
        ratio: far / near,
        aim: 'below 40',
        measured: `${far.toFixed(0)} ms against ${near.toFixed(0)} ms`,
      },
    ];
  } finally {
    await desk.close();
    await bench.remove();
  }
}
