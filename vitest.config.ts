import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{common,core,ui,runtime,stand-ins,scripts}/**/*.test.{ts,tsx}'],
    // Generous: a busy machine is slow, not wrong.
    testTimeout: 90_000,
    hookTimeout: 90_000,
    expect: { poll: { timeout: 60_000 } },
    setupFiles: 'scripts/patience.ts',
  },
});
