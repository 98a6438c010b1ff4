import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { codeOf, HostError, messageOf } from '../../common/errors';
import { applyLineEnding } from '../../common/text';
import { atomicWrite } from '../store/atomic-write';
import { decodeText, encodeText, mergeIntoOriginal, platformLineEnding } from '../store/text-file';

export interface WriteOptions {
  readonly createOnly?: boolean;
  /** SHA-256 of the bytes that the text was made from. */
  readonly baseSha?: string | null;
  /** "utf-8" converts the file; anything else keeps its encoding. */
  readonly encoding?: string;
}

const CHANGED = '文件在你编辑期间已被修改（可能是 云端助手或其他设备刚改过），请先重新载入再保存';
const REMOVED = '文件已在托管电脑上被删除或改名';

/**
 * Saves an editor's text over the file that it was loaded from, keeping the file's encoding, its mark and the ends of
 * all lines that did not change. Returns the SHA-256 of the bytes written.
 */
export async function saveText(
  file: string,
  path: string,
  text: string,
  { createOnly = false, baseSha, encoding }: WriteOptions,
): Promise<string> {
  const current = await readExisting(file);
  if (current && createOnly) throw new HostError('FILE_EXISTS', `已存在同名文件：${path}`);
  const requireBase = (found: Buffer | null) => {
    if (!baseSha || createOnly || (found && sha256(found) === baseSha)) return;
    throw new HostError('REVISION_CONFLICT', found ? CHANGED : REMOVED);
  };
  requireBase(current);
  const bytes = current
    ? mergedBytes(current, text, encoding === 'utf-8')
    : encodeText(applyLineEnding(text, platformLineEnding()), 'utf-8', false);
  // The new bytes took a while to reach the disk; an assistant may have written meanwhile.
  const beforeReplace = async () => requireBase(await readExisting(file));
  return (await atomicWrite(file, bytes, { createOnly, beforeReplace })).sha256;
}

/** Null only when there is no file; one that cannot be read must not be written over. */
export async function readExisting(file: string): Promise<Buffer | null> {
  try {
    return await readFile(file);
  } catch (error) {
    const code = codeOf(error);
    if (code === 'ENOENT') return null;
    if (code === 'EISDIR') throw new HostError('NOT_TEXT_FILE', '这是文件夹');
    throw new HostError('IO_ERROR', messageOf(error));
  }
}

function mergedBytes(current: Buffer, text: string, toUtf8: boolean): Buffer {
  const old = decodeText(current);
  const merged = mergeIntoOriginal(old.text, text, old.lineEnding);
  return toUtf8 ? encodeText(merged, 'utf-8', false) : encodeText(merged, old.encoding, old.hasBom);
}

const sha256 = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');
