import { crc32, deflateSync } from 'node:zlib';

/** A picture that looks like a cover at a glance: a sky, a sun and three ranges of hills, coloured by the prompt. */
export function sampleCover(width: number, height: number, prompt: string): Buffer {
  const hue = [...prompt].reduce((sum, char) => (sum * 31 + char.charCodeAt(0)) % 360, 7);
  const colours = [70, 55, 42, 30, 92].map((light) => rgb(hue, 38, light));
  const row = width * 3 + 1;
  const pixels = Buffer.alloc(row * height);
  const sun = { x: width * 0.68, y: height * 0.3, r: width * 0.13 };
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const behind = [0.52, 0.66, 0.8].filter((base, range) => {
        const wave = Math.sin(x / (width / (5 + range * 2)) + hue + range * 2) * height * 0.05;
        return y > height * base + wave;
      }).length;
      const inSun = (x - sun.x) ** 2 + (y - sun.y) ** 2 < sun.r ** 2;
      const colour = colours[behind === 0 && inSun ? 4 : behind]!;
      pixels.set(colour, y * row + 1 + x * 3);
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 2, 0, 0, 0], 8);
  return Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(pixels, { level: 1 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  sum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, sum]);
}

function rgb(hue: number, saturation: number, lightness: number): [number, number, number] {
  const [s, l] = [saturation / 100, lightness / 100];
  const at = (n: number) => {
    const k = (n + hue / 30) % 12;
    return Math.round(255 * (l - s * Math.min(l, 1 - l) * Math.max(-1, Math.min(k - 3, 9 - k, 1))));
  };
  return [at(0), at(8), at(4)];
}
