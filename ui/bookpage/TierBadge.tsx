import { TIER_LABEL, type Tier } from '../book/characters';
import styles from './tiers.module.css';

/** Gives what is drawn inside the colour of a tier, as `--tier`. */
export const tierColour = (tier: Tier) => ({ className: styles.tier, 'data-tier': tier });

export const TierBadge = ({ tier }: { tier: Tier }) => (
  <span {...tierColour(tier)}>
    <span className={styles.badge}>{TIER_LABEL[tier]}</span>
  </span>
);
