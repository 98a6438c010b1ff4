import { chmodSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { KeychainBackend } from '../../common/records/account';
import { readIfThereSync, replaceFileSync } from './whole-file';

/** The operating system's string encryption, bound to the user account; the desktop shell's `safeStorage` fits. */
export interface StringEncryption {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(bytes: Buffer): string;
}

export interface AuthTokens {
  readonly accessToken: string;
  readonly refreshToken: string;
  /** Milliseconds since the epoch. */
  readonly expiresAt: number;
}

/** Credentials by name, in one encrypted file; in memory only where the system offers no encryption. */
export class Keychain {
  readonly available: boolean;
  private readonly file: string;
  private entries: Map<string, string> | null = null;

  constructor(
    userData: string,
    private readonly encryption: StringEncryption,
  ) {
    this.file = join(userData, 'nimbra-credentials.bin');
    try {
      mkdirSync(userData, { recursive: true });
    } catch {
      // The first write says what is wrong with the folder.
    }
    this.available = encryption.isEncryptionAvailable();
  }

  get backend(): KeychainBackend {
    return this.available ? 'os-keychain' : 'memory-only';
  }

  /** The entries, read from the file once. Fails when the file is there but cannot be read. */
  readBlob(): Map<string, string> {
    if (this.entries) return this.entries;
    const bytes = this.available ? readIfThereSync(this.file) : null;
    this.entries = bytes ? this.decrypt(bytes) : new Map();
    return this.entries;
  }

  writeBlob(entries: ReadonlyMap<string, string>): void {
    if (!this.available) return;
    const text = JSON.stringify(Object.fromEntries(entries));
    replaceFileSync(this.file, this.encryption.encryptString(text), undefined, 0o600);
    try {
      chmodSync(this.file, 0o600);
    } catch {
      // Not every file system has modes.
    }
  }

  get(key: string): string | null {
    try {
      return this.readBlob().get(key) ?? null;
    } catch {
      // Unreadable for now: the next question tries again, and a write fails rather than lose what the file holds.
      return null;
    }
  }

  set(key: string, value: string): void {
    this.writeBlob(this.readBlob().set(key, value));
  }

  delete(key: string): void {
    const entries = this.readBlob();
    entries.delete(key);
    this.writeBlob(entries);
  }

  getJson<T>(key: string): T | null {
    const text = this.get(key);
    if (!text) return null;
    try {
      return JSON.parse(text) as T;
    } catch {
      return null;
    }
  }

  setJson(key: string, value: unknown): void {
    this.set(key, JSON.stringify(value));
  }

  tokens(): AuthTokens | null {
    return this.getJson<AuthTokens>('tokens');
  }

  setTokens(tokens: AuthTokens | null): void {
    if (tokens) this.setJson('tokens', tokens);
    else this.delete('tokens');
  }

  /** Another account's file, or a damaged one, reads as empty: the user signs in again. */
  private decrypt(bytes: Buffer): Map<string, string> {
    try {
      const found: unknown = JSON.parse(this.encryption.decryptString(bytes));
      return new Map(Object.entries(found as Record<string, string>));
    } catch {
      return new Map();
    }
  }
}
