import type { ComponentProps } from 'react';
import { ClampText } from '../widgets/ClampText';
import styles from './Quote.module.css';

type QuoteProps = Omit<ComponentProps<typeof ClampText>, 'text'> & { text: string };

/** The annotated text; the indentation of its first line says nothing here. */
export const Quote = ({ text, ...clamp }: QuoteProps) => (
  <ClampText {...clamp} className={styles.quote} text={text.trim()} before="“" after="”" />
);
