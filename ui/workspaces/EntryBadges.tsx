import type { NodeEntry, TreeNode } from '../../common/records/node';
import { useApp } from '../state/app-store';
import { Badge } from '../widgets/Badge';
import { IconChat } from '../widgets/icons';
import styles from './EntryBadges.module.css';
import { REVIEW_TEXT, type ReviewTone, SYNC_GLYPH, SYNC_TEXT, syncStateOf } from './file-kinds';

const BADGE_TONE = { ok: undefined, wait: 'accent', warn: 'warn', cloud: undefined, err: 'danger' } as const;

const REVIEW_BADGE: Readonly<Record<ReviewTone, 'accent' | 'ok' | 'warn' | undefined>> = {
  draft: undefined,
  review: 'accent',
  changes: 'warn',
  approved: 'ok',
  archived: undefined,
};

type Placed = Pick<NodeEntry, 'syncState' | 'workspaceId'>;

/** The files of a cloud space lie on no computer. */
const useIsInCloud = (workspaceId: string): boolean =>
  useApp(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.storageMode === 'cloud');

/** Where an entry stands on this computer. */
export function SyncMark({ node }: { node: Placed }) {
  const state = syncStateOf(node.syncState);
  const { label: hosted, icon: Glyph } = SYNC_TEXT[state];
  const label = useIsInCloud(node.workspaceId) && state === 'remote' ? '云端' : hosted;
  return (
    <span className={styles.sync} data-state={SYNC_GLYPH[state].tone} title={label}>
      <Glyph size={12} />
      {label}
    </span>
  );
}

/** The short form, for narrow columns. */
export function SyncGlyph({ node }: { node: Placed }) {
  const state = syncStateOf(node.syncState);
  const { label: hosted, tone, quiet } = SYNC_GLYPH[state];
  const label = useIsInCloud(node.workspaceId) && state === 'remote' ? '云端' : hosted;
  return quiet ? (
    <span className={styles.dot} role="img" aria-label={label} title={label} />
  ) : (
    <Badge tone={BADGE_TONE[tone]}>{label}</Badge>
  );
}

export function ReviewChip({ node }: { node: Pick<TreeNode, 'type' | 'reviewStatus'> }) {
  const status = node.reviewStatus;
  if (node.type !== 'file' || !status || !Object.hasOwn(REVIEW_TEXT, status)) return null;
  const { label, tone } = REVIEW_TEXT[status];
  return <Badge tone={REVIEW_BADGE[tone]}>{label}</Badge>;
}

export function AnnotationCount({ count }: { count: number | null | undefined }) {
  if (!count || count < 0) return null;
  return (
    <Badge tone="accent" icon={<IconChat size={11} />} title={`${count} 条待处理批注`}>
      {count}
    </Badge>
  );
}
