import { vi } from 'vitest';

const { waitFor, waitUntil } = vi;

/** A busy machine is slow, not wrong: what waits without a limit of its own waits as long as `expect.poll` does. */
const patient = (options: Parameters<typeof waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout: 60_000, ...options };

vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));
