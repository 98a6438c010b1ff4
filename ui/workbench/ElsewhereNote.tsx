import type { BookModel } from '../book/book-model';
import { Note } from '../widgets/Note';
import { TextLink } from '../widgets/TextLink';

interface ElsewhereNoteProps {
  model: Pick<BookModel, 'elsewhere' | 'manuscriptRoot'>;
  /** The folder that the author named, if any. */
  manuscriptDir: string | undefined;
  onChange: (manuscriptDir: string | undefined) => void;
}

const NAMED = 2;

/** The folder that holds all of these. */
function sharedFolder(folders: readonly string[]): string {
  const [first = [], ...others] = folders.map((folder) => folder.split('/'));
  const end = first.findIndex((part, at) => others.some((other) => other[at] !== part));
  return first.slice(0, end === -1 ? undefined : end).join('/');
}

/** Says which chapter files don't count, and lets the author count them. */
export function ElsewhereNote({ model, manuscriptDir, onChange }: ElsewhereNoteProps) {
  const { elsewhere, manuscriptRoot } = model;
  if (manuscriptDir !== undefined) {
    return (
      <Note tone="plain">
        正文取自{manuscriptDir ? `「${manuscriptDir}」` : '整个书文件夹'}。
        <TextLink onClick={() => onChange(undefined)}>改回自动识别</TextLink>
      </Note>
    );
  }
  if (elsewhere.length === 0) return null;
  const folders = [...new Set(elsewhere.map(({ dir }) => dir))];
  const named = folders.slice(0, NAMED).map((folder) => folder || '书文件夹');
  return (
    <Note tone="plain">
      另有 {elsewhere.length} 个章节文件在 {named.join('、')}
      {folders.length > NAMED && ' 等'}，没有算进正文。
      <TextLink onClick={() => onChange(sharedFolder([manuscriptRoot, ...folders]))}>也算进来</TextLink>
    </Note>
  );
}
