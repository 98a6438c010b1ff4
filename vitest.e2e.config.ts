import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['e2e/**/*.e2e.ts'],
    testTimeout: 300_000,
    hookTimeout: 120_000,
    // On a busy machine a window takes seconds to open.
    expect: { poll: { timeout: 90_000 } },
    setupFiles: ['scripts/patience.ts', 'e2e/after-failure.ts'],
    // Each journey starts an application, a service and a browser of its own.
    maxWorkers: 3,
  },
});
