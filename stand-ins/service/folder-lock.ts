import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError, codeOf } from '../../common/errors';
import { bornOf } from '../running';

/**
 * Keeps a second service away from the folder: it would replace the log under the first one, whose later changes
 * would then be lost. The function returned gives the folder free; a lock left by a crash counts for nothing.
 */
export function lockFolder(dir: string): () => void {
  const file = join(dir, 'service.lock');
  const take = () =>
    writeFileSync(file, `${process.pid} ${bornOf(process.pid)}`, { flag: 'wx', mode: 0o600 });
  try {
    take();
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
    const [holder, born] = readFileSync(file, 'utf8').split(' ');
    if (Number(holder) !== process.pid && isRunning(Number(holder), born)) {
      throw new CodedError(
        'FOLDER_IN_USE',
        `数据文件夹正由另一个服务使用（进程 ${holder}）。确认它已结束后可删除 ${file}`,
      );
    }
    rmSync(file);
    take();
  }
  return () => rmSync(file, { force: true });
}

function isRunning(pid: number, born: string | undefined): boolean {
  const running = pid ? bornOf(pid) : null;
  return running !== null && (born === undefined || born === running);
}
