import type { ReactNode } from 'react';
import type { AnnotationStatus } from '../../common/records/annotation';
import { Badge } from '../widgets/Badge';
import { STATUS_PILL, statusPill, type Tone } from './annotation-model';

const LOOK = {
  pending: undefined,
  processing: 'accent',
  attention: 'warn',
  resolved: 'ok',
  rejected: 'danger',
  dimmed: undefined,
} as const satisfies Record<Tone, 'accent' | 'ok' | 'warn' | 'danger' | undefined>;

/** A state of an annotation, in the colour of what it asks of the user. */
export const Pill = ({ tone, title, children }: { tone: Tone; title?: string; children: ReactNode }) => (
  <Badge tone={LOOK[tone]} title={title}>
    {children}
  </Badge>
);

/** The state of an annotation in a list; one that a newer service may have goes by its own name. */
export const StatusPill = ({ status }: { status: AnnotationStatus }) => (
  <Pill tone={statusPill(status).tone}>{STATUS_PILL[status]?.text ?? status}</Pill>
);
