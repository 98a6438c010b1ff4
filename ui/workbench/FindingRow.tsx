import type { ReactNode } from 'react';
import { AUDIT_SEVERITY, type AuditObservation } from '../chapter/audit-prompts';
import type { LocalFinding, Severity } from '../chapter/local-audit';
import { hasEvidence } from '../chapter/stage-inputs';
import { Badge } from '../widgets/Badge';
import { ClampText } from '../widgets/ClampText';
import styles from './FindingRow.module.css';

const SEV_TONE = { bad: 'danger', warn: 'warn', info: undefined } as const;

interface Picked {
  checked: boolean;
  onToggle: () => void;
}

interface RowProps extends Partial<Picked> {
  severity: Severity;
  tag?: string;
  title: string;
  disabled?: boolean;
  children: ReactNode;
}

/** Without a way to pick it, a row is only read. */
function Row({ severity, tag, title, checked, disabled, onToggle, children }: RowProps) {
  const Frame = onToggle ? 'label' : 'div';
  return (
    <Frame className={styles.row} data-tone={SEV_TONE[severity]} data-picked={checked || undefined}>
      {onToggle && <input type="checkbox" checked={checked} disabled={disabled} onChange={onToggle} />}
      <span className={styles.text}>
        <span className={styles.title}>
          <Badge tone={SEV_TONE[severity]}>{AUDIT_SEVERITY[severity]}</Badge>
          {tag && <Badge>{tag}</Badge>}
          <b>{title}</b>
        </span>
        {children}
      </span>
    </Frame>
  );
}

/** One finding of the check on this computer. */
export const FindingRow = ({ f, ...picked }: Picked & { f: LocalFinding }) => (
  <Row severity={f.severity} title={f.title} {...picked}>
    <span>{f.detail}</span>
    {f.evidence && f.evidence.length > 0 && (
      <span className={styles.quotes}>
        {f.evidence.map((snippet) => (
          <ClampText key={snippet} className={styles.quote} text={snippet} maxLines={2} />
        ))}
      </span>
    )}
  </Row>
);

/** One observation of the assistant's audit. Without a quote it is a guess, and cannot be picked. */
export function ObservationRow({ o, ...picked }: Partial<Picked> & { o: AuditObservation }) {
  const isProven = hasEvidence(o);
  return (
    <Row severity={o.severity} tag={o.dimension} title={o.title} disabled={!isProven} {...picked}>
      {o.detail && <span>{o.detail}</span>}
      {isProven ? (
        <span className={styles.quotes}>
          <ClampText className={styles.quote} text={o.evidence} maxLines={2} />
        </span>
      ) : (
        <span className={styles.unproven}>没有原文证据，不能采用为修订问题；请重新审稿核实。</span>
      )}
      {o.suggestion && <span>建议：{o.suggestion}</span>}
    </Row>
  );
}
