import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TextEncoding } from '../../common/text';
import { countLines } from '../../common/text';
import { decodeText, encodeText } from '../../core/disk/text-file';
import type { Figure } from './figure';

const FILES = 2000;
const ROUNDS = 5;

const SENTENCES = [
  '　　雨是后半夜才停的，檐下的水一滴一滴落进青石缸里。',
  '　　“你要走？”她没有回头，只把灯芯又拨亮了些。',
  '　　他想了很久，终于还是把那封信放回了原处。',
  '',
];

/** A folder of chapters of about 3,000 characters, as a long novel has it. */
function writeBook(encoding: TextEncoding): string {
  const dir = mkdtempSync(join(tmpdir(), 'vellicor-bench-'));
  for (let chapter = 1; chapter <= FILES; chapter++) {
    const lines = Array.from({ length: 160 }, (_, at) => SENTENCES[(at + chapter) % SENTENCES.length]);
    writeFileSync(
      join(dir, `${chapter}.md`),
      encodeText(`第${chapter}章\r\n${lines.join('\r\n')}`, encoding, false),
    );
  }
  return dir;
}

/** The best of some rounds over all files, in milliseconds. */
function timeOver(dir: string, work: (bytes: Buffer) => void): number {
  const paths = readdirSync(dir).map((name) => join(dir, name));
  const rounds = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    for (const path of paths) work(readFileSync(path));
    return performance.now() - start;
  });
  return Math.min(...rounds);
}

function figure(encoding: TextEncoding, aim: string): Figure {
  const dir = writeBook(encoding);
  try {
    const reading = timeOver(dir, () => {});
    const whole = timeOver(dir, (bytes) => {
      createHash('sha256').update(bytes).digest('hex');
      countLines(decodeText(bytes).text);
    });
    return {
      name: `decoding and hashing ${FILES} chapters in ${encoding} against reading them`,
      ratio: whole / reading,
      aim,
      measured: `${whole.toFixed(0)} ms against ${reading.toFixed(0)} ms`,
    };
  } finally {
    rmSync(dir, { recursive: true });
  }
}

export default async function text(): Promise<Figure[]> {
  return [figure('utf-8', 'under 5'), figure('gb18030', 'under 40')];
}
