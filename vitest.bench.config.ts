import { defineConfig } from 'vitest/config';
import { testBuilds } from './scripts/build/test-builds.mjs';

// Benches are run as tests, one file at a time, so that they don't disturb each other's figures.
export default defineConfig({
  plugins: [testBuilds()],
  test: {
    globalSetup: 'scripts/build/empty-home.mjs',
    include: ['{contracts,main,e2e}/**/*.bench.ts'],
    fileParallelism: false,
    disableConsoleIntercept: true,
    reporters: ['dot'],
    testTimeout: 900_000,
    hookTimeout: 300_000,
  },
});
