import { createHash } from 'node:crypto';

/** The lower-case hexadecimal SHA-256 of bytes, or of a text in UTF-8. */
export const sha256Of = (content: Uint8Array | string): string =>
  createHash('sha256').update(content).digest('hex');
