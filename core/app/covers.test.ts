import { expect, test } from 'vitest';
import { bookCoverPreviewPath } from '../../common/book-files';
import { pngBytes, pngDataUrl } from './covers';

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const png = (size: number) => Buffer.concat([SIGNATURE], size);
const MAX = 8 * 1024 * 1024;

test.each([
  [pngDataUrl(png(MAX)), MAX],
  [pngDataUrl(png(MAX + 1)), '封面图片无效或超过 8 MB，无法在其他设备查看'],
  ['data:image/png;base64,AAAA', '封面图片无效或超过 8 MB，无法在其他设备查看'],
  [pngDataUrl(png(9)).replace('png', 'jpeg'), '封面图片格式不正确'],
  [`${pngDataUrl(png(9))}\n`, '封面图片格式不正确'],
  ['data:image/png;base64,', '封面图片格式不正确'],
])('%#: only a PNG that other devices can show is a cover', (dataUrl, expected) => {
  const read = () => pngBytes(dataUrl).length;
  if (typeof expected === 'number') expect(read()).toBe(expected);
  else expect(read).toThrow(expected);
});

test('a preview lies under the id of its task, and nowhere else', () => {
  const id = '6f9619ff-8b86-d011-b42d-00c04fc964FF';
  expect(bookCoverPreviewPath(id)).toBe(`写作任务/书籍封面-预览-${id}.png`);
  for (const other of [id.slice(1), `../../${id.slice(6)}`, `${id}\n`]) {
    expect(() => bookCoverPreviewPath(other)).toThrow('封面任务编号无效');
  }
});
