import { defineConfig } from 'vitest/config';
import { entryModules } from './scripts/build/entry-modules.ts';

export default defineConfig({
  plugins: [entryModules(import.meta.dirname)],
  test: {
    testTimeout: 30_000,
    hookTimeout: 60_000,
    projects: [
      { extends: true, test: { name: 'main', include: ['{contracts,main,scripts}/**/*.test.ts'] } },
      { extends: true, test: { name: 'page', include: ['renderer/**/*.test.{ts,tsx}'], environment: 'jsdom' } },
      {
        extends: true,
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          globalSetup: 'e2e/harness/build-once.ts',
          testTimeout: 120_000,
          expect: { poll: { timeout: 15_000 } },
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
