import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SafeStorage } from 'electron';
import { userDataDir } from './paths';

let key: Buffer | null = null;

/** The key lies beside the data, for the owner's eyes: what a system without a key ring can offer. */
function ownKey(): Buffer {
  if (key) return key;
  const file = join(userDataDir(), 'desktop.key');
  try {
    key = readFileSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    key = randomBytes(32);
    writeFileSync(file, key, { mode: 0o600, flag: 'wx' });
  }
  return key;
}

export const safeStorage: Pick<SafeStorage, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'> = {
  isEncryptionAvailable: () => true,
  encryptString(text) {
    const start = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', ownKey(), start);
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([start, cipher.getAuthTag(), body]);
  },
  decryptString(encrypted) {
    const decipher = createDecipheriv('aes-256-gcm', ownKey(), encrypted.subarray(0, 12));
    decipher.setAuthTag(encrypted.subarray(12, 28));
    return Buffer.concat([decipher.update(encrypted.subarray(28)), decipher.final()]).toString('utf8');
  },
};
