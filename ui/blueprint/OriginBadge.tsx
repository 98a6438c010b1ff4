import { Badge } from '../widgets/Badge';
import { ORIGIN_LABEL, type Origin } from './blueprint';

const TONE = { author: 'ok', ai: undefined, confirmed: 'accent' } as const;

/** Whose words a field holds. */
export const OriginBadge = ({ origin }: { origin: Origin }) => (
  <Badge tone={TONE[origin]}>{ORIGIN_LABEL[origin]}</Badge>
);
