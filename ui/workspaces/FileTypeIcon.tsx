import styles from './FileTypeIcon.module.css';
import { fileKindOf, KIND_ICON } from './file-kinds';

interface FileTypeIconProps {
  node: Parameters<typeof fileKindOf>[0];
  size?: number;
  className?: string;
}

/** The icon of a file's kind, in the kind's colour. */
export function FileTypeIcon({ node, size = 16, className = '' }: FileTypeIconProps) {
  const kind = fileKindOf(node);
  const Glyph = KIND_ICON[kind];
  return <Glyph size={size} className={`${styles[kind]} ${className}`} />;
}
