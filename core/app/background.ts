import { readFile, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { CodedError } from '../../common/errors';
import { atomicWrite } from '../disk/atomic-write';
import { isThere } from '../disk/presence';
import type { AppContext } from './context';
import { previewType } from './local-files';

type Core = Pick<AppContext, 'settings' | 'saveSettings' | 'userDataDir'>;

const MAX_BYTES = 20 * 1024 * 1024;
const VALID_NAME = /^[A-Za-z0-9_.-]+\.(png|jpg|jpeg|webp|bmp|gif)$/i;

const pathOf = (ctx: Core, file: string) => join(ctx.userDataDir, 'backgrounds', file);

function requireValid(file: string): void {
  if (!VALID_NAME.test(file)) throw new CodedError('INVALID', '背景图文件名不合法');
}

async function readBgDataUrl(ctx: Core, file: string): Promise<string> {
  requireValid(file);
  return `data:${previewType(file)};base64,${await readFile(pathOf(ctx, file), 'base64')}`;
}

/** Copies a picture of the user, who may then move or delete it. */
export async function setBackground(ctx: Core, path: string): Promise<{ file: string; dataUrl: string }> {
  const stats = path === '' ? null : await stat(path).catch(() => null);
  if (!stats?.isFile()) throw new CodedError('NOT_FOUND', '图片文件不存在');
  if (stats.size > MAX_BYTES) throw new CodedError('TOO_LARGE', '图片超过 20MB，请先压缩');
  const name = basename(path);
  const dot = name.lastIndexOf('.');
  const extension = dot < 0 ? 'png' : name.slice(dot + 1).toLowerCase();
  const file = `current.${extension.replace(/[^a-z0-9]/g, '')}`;
  requireValid(file);
  await atomicWrite(pathOf(ctx, file), await readFile(path));
  await ctx.saveSettings({ bgImage: file });
  return { file, dataUrl: await readBgDataUrl(ctx, file) };
}

export async function clearBackground(ctx: Core): Promise<void> {
  const file = ctx.settings.bgImage;
  await ctx.saveSettings({ bgImage: '' });
  if (VALID_NAME.test(file)) await rm(pathOf(ctx, file), { force: true }).catch(() => {});
}

/** Empty when no picture is set, or when it is gone. */
export async function backgroundData(ctx: Core): Promise<string> {
  const file = ctx.settings.bgImage;
  return file && (await isThere(pathOf(ctx, file))) ? readBgDataUrl(ctx, file) : '';
}
