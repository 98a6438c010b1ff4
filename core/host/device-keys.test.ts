import { expect, it } from 'vitest';
import { canonicalDecision, DeviceKeyring, fingerprintOf, verifySignature } from './device-keys';

const keychain = () => {
  const entries = new Map<string, string>();
  return {
    getJson: <T>(key: string) => JSON.parse(entries.get(key) ?? 'null') as T | null,
    setJson: (key: string, value: unknown) => void entries.set(key, JSON.stringify(value)),
  };
};

it('signs what was seen, and nothing else passes for it', () => {
  const kept = keychain();
  const ring = new DeviceKeyring(kept);
  const seen = canonicalDecision('p', 'base', 'target', 'diff', 'approve', '2026-01-01T00:00:00.000Z', 'd');
  expect(seen).toBe('v2|p|base|target|diff|approve|2026-01-01T00:00:00.000Z|d');
  const signature = ring.sign(seen);
  expect(verifySignature(ring.publicKeySpki, seen, signature)).toBe(true);
  expect(verifySignature(ring.publicKeySpki, seen.replace('diff', 'other'), signature)).toBe(false);
  expect(verifySignature(new DeviceKeyring(keychain()).publicKeySpki, seen, signature)).toBe(false);
  expect(verifySignature('no key', seen, signature)).toBe(false);
  expect(new DeviceKeyring(kept).publicKeySpki).toBe(ring.publicKeySpki);
  expect(fingerprintOf(ring.publicKeySpki)).toMatch(/^([0-9A-F]{2}:){15}[0-9A-F]{2}$/);
});

it('goes on with the stored key once the credentials can be read again', () => {
  const kept = keychain();
  const { publicKeySpki } = new DeviceKeyring(kept);
  let readable = false;
  const ring = new DeviceKeyring({
    getJson: <T>(key: string) => (readable ? kept.getJson<T>(key) : null),
    setJson: () => {
      throw new Error('the file is locked');
    },
  });
  expect(() => ring.publicKeySpki).toThrow('locked');
  readable = true;
  expect(ring.publicKeySpki).toBe(publicKeySpki);
});
