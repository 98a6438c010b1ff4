import { hueColor } from '../widgets/hue';
import styles from './SpaceAvatar.module.css';

/** The first character of a space's name, in the colour that tells it from its neighbours. */
export const SpaceAvatar = ({ name }: { name: string }) => (
  <span className={styles.avatar} style={{ color: hueColor(name) }} aria-hidden>
    {([...name][0] ?? '').toUpperCase()}
  </span>
);

export const SpaceDot = ({ name }: { name: string }) => (
  <i className={styles.dot} style={{ background: hueColor(name) }} />
);
