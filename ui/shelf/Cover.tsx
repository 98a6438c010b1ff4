import { hueColor } from '../widgets/hue';
import { IconBook } from '../widgets/icons';
import styles from './Cover.module.css';

interface CoverProps {
  /** A data URL; empty: a tile in the colour of the book stands in. */
  src?: string;
  /** Of the book's space: it gives the colour. */
  name: string;
  size: 'sm' | 'md' | 'lg';
  alt?: string;
}

/** A book's cover, in the shape that covers have. */
export const Cover = ({ src, name, size, alt = '' }: CoverProps) =>
  src ? (
    <img className={`${styles.cover} ${styles[size]}`} src={src} alt={alt} />
  ) : (
    <span className={`${styles.cover} ${styles.tile} ${styles[size]}`} style={{ color: hueColor(name) }}>
      <IconBook size={size === 'lg' ? 26 : 15} />
    </span>
  );
