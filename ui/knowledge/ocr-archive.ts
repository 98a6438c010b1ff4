import type { TreeNode } from '../../common/records/node';
import type { OcrText } from '../../common/records/ocr';
import { head } from '../../common/text';
import { BACKGROUND, type Invoke } from '../state/request';

const MAX_TITLE = 256;
const TITLE_END = '（OCR）';

/** Who recognised a text, and where: the service, this computer or a phone. */
export function engineOf({ engine }: Pick<OcrText, 'engine'>): {
  readonly label: string;
  readonly tone?: 'accent' | 'ok' | 'warn';
} {
  if (engine === 'server-tesseract') return { label: '云端识别', tone: 'accent' };
  if (engine === 'macos-vision') return { label: 'macOS 识别', tone: 'ok' };
  if (/^(android|mlkit)/.test(engine)) return { label: '手机离线识别', tone: 'warn' };
  return { label: engine || '未知来源' };
}

/** The title under which a recognised text is filed: its name without the picture's extension. */
export const entryTitleOf = (sourceName: string): string =>
  head(sourceName.replace(/\.[a-z0-9]+$/i, ''), MAX_TITLE - TITLE_END.length) + TITLE_END;

/** A file's text with a recognised text after it. */
const withAppended = (text: string, recognised: string): string =>
  `${text}${text.trim() ? '\n\n' : ''}${recognised.trim()}\n`;

interface Append {
  readonly workspaceId: string;
  readonly file: Pick<TreeNode, 'id' | 'path'>;
  readonly text: string;
}

/** Puts a text at the end of a file; fails when the file cannot be read, or changes meanwhile. */
export async function appendToFile(invoke: Invoke, { workspaceId, file, text }: Append): Promise<void> {
  const { path, id: nodeId } = file;
  const before = await invoke('file:read', { workspaceId, path, nodeId }, BACKGROUND);
  await invoke('file:write', {
    workspaceId,
    path,
    text: withAppended(before.text, text),
    baseSha: before.sha256,
  });
}
