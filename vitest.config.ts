import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{common,core,ui,runtime,stand-ins,scripts}/**/*.test.{ts,tsx}'],
    testTimeout: 20_000,
    hookTimeout: 20_000,
  },
});
