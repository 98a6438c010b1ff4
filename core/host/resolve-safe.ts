import { realpath } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { HostError } from '../../common/errors';
import { isInsideFolder, normalizePath } from '../../common/paths';

/** Keys and scheduled scripts of this computer lie there; a book has no business in it. */
const OWN_FOLDER = '.nimbra';

export interface SafePath {
  /** The workspace path. */
  readonly rel: string;
  /** Where it lies on this computer. */
  readonly abs: string;
}

const refuse = (message: string) => new HostError('PATH_OUTSIDE_ROOT', message);

/**
 * The one way from a workspace path to a file of the bound folder. The file need not exist yet: its nearest existing
 * ancestor decides whether links lead out of the folder.
 */
export async function resolveSafe(
  ws: { readonly root: string },
  path: string | null | undefined,
): Promise<SafePath> {
  const check = normalizePath(path);
  if (!check.ok) throw refuse(`非法路径：${check.reason}`);
  const rel = check.value;
  const segments = rel.split('/');
  const device = process.platform === 'win32' && segments.find(isDeviceName);
  if (device) throw refuse(`非法路径：名称是系统保留名：${device}`);
  refuseOwnFolder(segments[0]!);

  const root = resolve(ws.root);
  const abs = join(root, ...segments);
  if (!isInsideFolder(root, abs, sep)) throw refuse('路径越出了绑定的文件夹');

  for (let probe = abs; ; probe = dirname(probe)) {
    const [realProbe, realRoot] = await Promise.all([real(probe), real(root)]);
    if (realProbe !== null && realRoot !== null) {
      if (!isInsideFolder(realRoot, realProbe, sep)) throw refuse('路径经符号链接越出了绑定的文件夹');
      // A link or a short name of the system leads there as well.
      refuseOwnFolder(relative(realRoot, realProbe).split(sep)[0]!);
      return { rel, abs };
    }
    if (dirname(probe) === probe) return { rel, abs };
  }
}

const real = (path: string): Promise<string | null> => realpath(path).catch(() => null);

function refuseOwnFolder(firstSegment: string): void {
  // Windows drops dots and blanks at the end of a name.
  if (firstSegment.toLowerCase().replace(/[. ]+$/, '') === OWN_FOLDER) {
    throw refuse(`非法路径：${OWN_FOLDER} 由应用自己管理`);
  }
}

/** Names that Windows takes for a device, whatever follows the first dot. */
export const isDeviceName = (segment: string): boolean =>
  /^(con|prn|aux|nul|conin\$|conout\$|com[0-9¹²³]|lpt[0-9¹²³]) *(\.|$)/i.test(segment);
