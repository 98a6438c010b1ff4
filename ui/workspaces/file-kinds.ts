/** How a workspace's entries are named and sorted into kinds and categories, wherever files are listed. */

import { parentOf } from '../../common/paths';
import type { NodeSyncState, NodeType, ReviewStatus } from '../../common/records/node';
import { BACKGROUND, invoke } from '../state/request';
import { dayAndTime } from '../state/time';
import {
  type Icon,
  IconAlert,
  IconChat,
  IconCheck,
  IconCloud,
  IconFileCode,
  IconFileImage,
  IconFileMarkdown,
  IconFileSheet,
  IconFileText,
  IconFolder,
  IconShield,
  IconSync,
} from '../widgets/icons';

type FileKind = 'dir' | 'md' | 'txt' | 'doc' | 'sheet' | 'img' | 'code' | 'other';

interface Typed {
  readonly type: NodeType;
  readonly ext?: string | null;
}

const KIND_EXTS: readonly (readonly [FileKind, readonly string[]])[] = [
  ['md', ['md', 'markdown']],
  ['txt', ['txt', 'log']],
  ['doc', ['docx', 'doc', 'pdf']],
  ['sheet', ['xlsx', 'xls', 'csv']],
  ['img', ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg']],
  ['code', ['ts', 'js', 'json', 'py', 'cs', 'cpp', 'go', 'rs', 'java', 'sh', 'yml', 'yaml', 'toml']],
];

const KIND_OF_EXT = new Map(KIND_EXTS.flatMap(([kind, exts]) => exts.map((ext) => [ext, kind] as const)));

const extOf = ({ ext }: Pick<Typed, 'ext'>) => (ext ?? '').toLowerCase();

export const fileKindOf = (entry: Typed): FileKind =>
  entry.type === 'dir' ? 'dir' : (KIND_OF_EXT.get(extOf(entry)) ?? 'other');

export const KIND_ICON: Readonly<Record<FileKind, Icon>> = {
  dir: IconFolder,
  md: IconFileMarkdown,
  txt: IconFileText,
  doc: IconFileText,
  sheet: IconFileSheet,
  img: IconFileImage,
  code: IconFileCode,
  other: IconFileText,
};

/** The extensions of a category; what a file's icon shows is a matter of its kind. */
const CAT_EXTS: Readonly<Record<string, readonly string[]>> = {
  doc: ['md', 'markdown', 'txt', 'doc', 'docx', 'pdf', 'log'],
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg'],
  sheet: ['xlsx', 'xls', 'csv'],
  code: ['ts', 'tsx', 'js', 'jsx', 'json', 'py', 'cs', 'cpp', 'java', 'go', 'rs', 'sh', 'html', 'css'],
};

interface FileCategory {
  readonly key: string;
  readonly label: string;
  readonly icon: Icon;
}

/** "all" is the view folder by folder; the others gather files from all folders. */
export const FILE_CATS: readonly FileCategory[] = [
  { key: 'all', label: '全部文件', icon: IconFolder },
  { key: 'doc', label: '文档', icon: IconFileMarkdown },
  { key: 'image', label: '图片', icon: IconFileImage },
  { key: 'sheet', label: '表格', icon: IconFileSheet },
  { key: 'code', label: '代码', icon: IconFileCode },
  { key: 'annotated', label: '有批注待办', icon: IconChat },
  { key: 'review', label: '评审中', icon: IconShield },
];

export const CAT_LABEL: Readonly<Record<string, string>> = Object.fromEntries(
  FILE_CATS.map(({ key, label }) => [key, label]),
);

interface Sortable {
  readonly ext?: string | null;
  readonly reviewStatus?: ReviewStatus | null;
  readonly openAnnotationCount?: number | null;
}

/** Whether a file belongs to a category. */
export function isInCategory(file: Sortable, category: string): boolean {
  switch (category) {
    case 'all':
      return true;
    case 'annotated':
      return (file.openAnnotationCount ?? 0) > 0;
    case 'review':
      return file.reviewStatus === 'in_review' || file.reviewStatus === 'changes_requested';
    default:
      return CAT_EXTS[category]?.includes(extOf(file)) ?? false;
  }
}

/** ok: as it should be. wait: under way. warn: for the user to mend. cloud: elsewhere. err: failed. */
type StateTone = 'ok' | 'wait' | 'warn' | 'cloud' | 'err';

interface SyncLabel {
  readonly label: string;
  readonly icon: Icon;
}

interface SyncBadge {
  readonly label: string;
  readonly tone: StateTone;
  /** The usual case: a dot says enough. */
  readonly quiet: boolean;
}

export const SYNC_TEXT: Readonly<Record<NodeSyncState, SyncLabel>> = {
  synced: { label: '同步完成', icon: IconCheck },
  pending: { label: '目录更新中', icon: IconSync },
  skipped: { label: '未进索引', icon: IconAlert },
  remote: { label: '在托管电脑', icon: IconCloud },
  error: { label: '失败', icon: IconAlert },
};

export const SYNC_GLYPH: Readonly<Record<NodeSyncState, SyncBadge>> = {
  synced: { label: '在本机', tone: 'ok', quiet: true },
  pending: { label: '更新中', tone: 'wait', quiet: false },
  skipped: { label: '未进索引', tone: 'warn', quiet: false },
  remote: { label: '在托管电脑', tone: 'cloud', quiet: false },
  error: { label: '失败', tone: 'err', quiet: false },
};

/** A state that a newer service may have counts as the usual one. */
export const syncStateOf = (state: string | null | undefined): NodeSyncState =>
  state && Object.hasOwn(SYNC_TEXT, state) ? (state as NodeSyncState) : 'synced';

export type ReviewTone = 'draft' | 'review' | 'changes' | 'approved' | 'archived';

export const REVIEW_TEXT: Readonly<
  Record<ReviewStatus, { readonly label: string; readonly tone: ReviewTone }>
> = {
  draft: { label: '草稿', tone: 'draft' },
  in_review: { label: '评审中', tone: 'review' },
  changes_requested: { label: '需修改', tone: 'changes' },
  approved: { label: '已通过', tone: 'approved' },
  archived: { label: '已归档', tone: 'archived' },
};

/** A modification time as the file list shows it: "2024-03-05 09:07". */
export function fmtMtime(iso: string | null | undefined): string {
  const at = new Date(iso || Number.NaN);
  return at.getTime() ? dayAndTime(at) : '—';
}

export const joinPath = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name);

/** The path of another name in the same folder. */
export const siblingPath = (path: string, newName: string): string => joinPath(parentOf(path), newName);

/** Shows an entry in the system's file manager; where this computer does not have it, nothing happens. */
export async function handleReveal(workspaceId: string, path: string): Promise<void> {
  await invoke('file:reveal', { workspaceId, path }, BACKGROUND).catch(() => {});
}
