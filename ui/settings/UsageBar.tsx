import { Progress } from '../widgets/Progress';
import styles from './UsageBar.module.css';

/** From this share on the allowance is nearly gone. */
const NEARLY_GONE = 90;

export const UsageBar = ({ label, percent }: { label: string; percent: number }) => (
  <div className={styles.bar} data-nearly-gone={percent >= NEARLY_GONE}>
    <Progress label={label} value={percent / 100} />
  </div>
);
