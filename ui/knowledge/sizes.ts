const KB = 1024;
const MB = 1024 * 1024;

/** "512 B", "1.5 KB", "2.25 MB". */
export function sizeText(bytes: number, mbDecimals = 2): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${(bytes / KB).toFixed(1)} KB`;
  return `${(bytes / MB).toFixed(mbDecimals)} MB`;
}

/** "1024 KB", "2.0 MB": for what is never smaller than a page or two. */
export const roughSize = (bytes: number): string =>
  bytes > MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.round(bytes / KB)} KB`;
