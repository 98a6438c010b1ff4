import { ACTION_LABEL } from '../book/settlement';
import { Badge } from '../widgets/Badge';

const ACTION_TONE: Readonly<Record<string, 'ok' | 'warn'>> = { resolve: 'ok', advance: 'warn' };

/** What a chapter did to a hook. */
export const ActionTag = ({ action }: { action: string }) => (
  <Badge tone={ACTION_TONE[action]}>{ACTION_LABEL[action] ?? action}</Badge>
);
