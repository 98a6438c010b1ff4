import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { serveVideo } from './serve-video';

const dir = mkdtempSync(join(tmpdir(), 'wallpaper-'));
const file = join(dir, '壁纸.webm');
writeFileSync(file, '0123456789');
afterAll(() => rmSync(dir, { recursive: true }));

test.each([
  [null, 200, '0123456789', null],
  ['bytes=0-', 206, '0123456789', 'bytes 0-9/10'],
  ['bytes=3-5', 206, '345', 'bytes 3-5/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=-4', 206, '6789', 'bytes 6-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['lines=1-2', 200, '0123456789', null],
])('range %s', async (range, status, text, contentRange) => {
  const response = await serveVideo(file, range);
  expect([response.status, await response.text(), response.headers.get('content-range')]).toEqual([
    status,
    text,
    contentRange,
  ]);
});

test.each(['', join(dir, 'gone.mp4'), dir])('no video at %j', async (path) => {
  expect((await serveVideo(path, null)).status).toBe(404);
});
