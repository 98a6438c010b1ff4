import type { WorkspaceListItem } from '../../common/records/workspace';
import { Badge } from '../widgets/Badge';
import { IconCloud } from '../widgets/icons';
import styles from './HostStatusPill.module.css';
import { hostingOf } from './hosting';

const TONE = { info: 'accent', ok: 'ok', warn: 'warn', neutral: undefined } as const;

/** Says which computer hosts a space. */
export function HostStatusPill({ ws }: { ws: WorkspaceListItem }) {
  const { kind, pill, tip, tone } = hostingOf(ws);
  const mark =
    kind === 'cloud' ? <IconCloud size={11} /> : kind === 'here' ? <i className={styles.dot} /> : undefined;
  return (
    <Badge tone={TONE[tone]} icon={mark} title={tip}>
      {pill}
    </Badge>
  );
}
