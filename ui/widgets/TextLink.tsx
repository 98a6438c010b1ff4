import type { ComponentProps } from 'react';
import styles from './TextLink.module.css';

/** A small action inside a text. */
export const TextLink = (props: Omit<ComponentProps<'button'>, 'className' | 'type'>) => (
  <button type="button" className={styles.link} {...props} />
);
