import { defineConfig } from 'vitest/config';
import { entryModules } from './scripts/build/entry-modules.ts';

// Benches are run as tests, one file at a time, so that they don't disturb each other's figures.
export default defineConfig({
  plugins: [entryModules(import.meta.dirname)],
  test: {
    include: ['{contracts,main,e2e}/**/*.bench.ts'],
    fileParallelism: false,
    disableConsoleIntercept: true,
    reporters: ['dot'],
    testTimeout: 900_000,
    hookTimeout: 300_000,
  },
});
