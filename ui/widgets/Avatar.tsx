import styles from './Avatar.module.css';
import { hueColor } from './hue';

/** The first letter of a nickname on its colour. */
export const Avatar = ({ nickname }: { nickname: string | undefined }) => (
  <span
    className={`seen-only ${styles.avatar}`}
    style={{ color: hueColor(nickname || 'c') }}
    data-text={[...(nickname ?? '')][0]?.toUpperCase() ?? '？'}
    aria-hidden
  />
);
