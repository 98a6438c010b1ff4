import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['e2e/**/*.e2e.ts'],
    testTimeout: 300_000,
    hookTimeout: 120_000,
    // Each journey starts an application, a service and a browser of its own.
    maxWorkers: 3,
    // A machine that is busy with other things may starve a browser for a while; a real fault fails each time.
    retry: process.env.CI ? 2 : 0,
  },
});
