import { join } from 'node:path';
import type { BrowserWindow, OpenDialogOptions } from 'electron';
import type { ShelfRequests } from '../../../common/channels/shelf';
import { CodedError } from '../../../common/errors';
import { head } from '../../../common/text';
import { atomicWrite } from '../../disk/atomic-write';
import { type Handlers, num, type RawArg, str } from '../channels';
import type { AppContext } from '../context';
import { pickPaths } from '../file-dialogs';
import { hostedHere } from '../hosted-files';
import { readImportFiles } from '../manuscript-intake';
import { isMobileBook, joinMobileParts } from '../mobile-book';
import { bringBack } from '../windows';

const TEXT_FILES: OpenDialogOptions = {
  properties: ['openFile', 'multiSelections'],
  filters: [{ name: '文本', extensions: ['txt', 'md', 'markdown'] }],
};

export function shelfHandlers(
  ctx: AppContext,
  getMainWindow: () => BrowserWindow | null,
): Handlers<keyof ShelfRequests> {
  const { shelf } = ctx;

  /** A dialog that the phone asked for must not open behind a hidden window. */
  const bringWindow = () => {
    const window = getMainWindow();
    if (window) bringBack(window);
  };

  const openFolder = async () => {
    bringWindow();
    const [folder] = await pickPaths(getMainWindow(), {
      title: '选择允许手机浏览的参考书文件夹',
      properties: ['openDirectory'],
    });
    if (!folder) return { canceled: true } as const;
    const { id } = await shelf.allowLocalDirectory(folder);
    return { canceled: false, ...(await shelf.browseLocalDirectory(id, '', '')) } as const;
  };

  const importMobile = async (arg: RawArg) => {
    const hosted = await hostedHere(ctx, str(arg.workspaceId));
    const book = { id: str(arg.id), title: head(str(arg.title).trim(), 80), count: num(arg.count) };
    if (!hosted || !isMobileBook(book)) {
      throw new CodedError('INVALID_ARGUMENT', '参考书导入参数不完整，请重新选择文件');
    }
    const bytes = await joinMobileParts(book, async (path) => (await ctx.host.resolveSafe(hosted, path)).abs);
    const file = join(ctx.userDataDir, 'reference-books', `${book.id}.txt`);
    await atomicWrite(file, bytes);
    const { id } = await shelf.addOne(file);
    shelf.rename(id, book.title);
    return { id };
  };

  return {
    'shelf:list': () => ({ items: shelf.list() }),
    'shelf:add-workspace': (arg) =>
      shelf.addWorkspace({
        kind: arg.kind === 'workspace-dir' ? 'workspace-dir' : 'workspace-file',
        workspaceId: str(arg.workspaceId),
        path: str(arg.path),
        nodeId: typeof arg.nodeId === 'string' ? arg.nodeId : undefined,
        title: typeof arg.title === 'string' ? arg.title : undefined,
        size: typeof arg.size === 'number' ? arg.size : undefined,
      }),
    'shelf:pick-local': async (arg) => {
      if (arg.showWindow === true) bringWindow();
      const paths = await pickPaths(getMainWindow(), {
        ...TEXT_FILES,
        title: '选择参考书（本机 txt / md；正文只在本机读取，不会上传）',
      });
      if (paths.length === 0) return { canceled: true, added: [], skipped: [] };
      return { canceled: false, ...(await shelf.addLocalFiles(paths)) };
    },
    'shelf:browse-local': (arg) => {
      const [id, path] = [str(arg.id), str(arg.path)];
      switch (arg.action) {
        case 'open':
          return openFolder();
        case 'list':
          return shelf.browseLocalDirectory(id, path, str(arg.query));
        case 'add':
          return shelf.addFromLocalDirectory(id, path);
        case 'close':
          shelf.closeLocalDirectory(id);
          return { closed: true };
        default:
          throw new CodedError('INVALID_ARGUMENT', '无法识别参考书目录操作');
      }
    },
    'shelf:import-mobile': importMobile,
    'shelf:rename': (arg) => {
      shelf.rename(str(arg.id), str(arg.title));
      return { ok: true };
    },
    'shelf:remove': (arg) => ({ removed: shelf.remove(str(arg.id)) }),
    'shelf:read': (arg) => shelf.readLocal(str(arg.id)),
    'import:pick-files': async () => {
      const paths = await pickPaths(getMainWindow(), {
        ...TEXT_FILES,
        title: '选择要导入的书稿（本机 txt / md；正文只在本机读取，不会上传）',
      });
      if (paths.length === 0) return { canceled: true, files: [], skipped: [] };
      return { canceled: false, ...(await readImportFiles(paths)) };
    },
  };
}
