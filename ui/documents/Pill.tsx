import type { ReactNode } from 'react';
import { Badge } from '../shell/Badge';
import type { Tone } from './annotation-model';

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
