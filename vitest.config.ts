/*
 * Splits the tests into three projects, which take the plugin, global setup and time limits from
 * the top level through `extends: true`. Only the page's tests run in jsdom; the others keep
 * Vitest's Node environment.
 */
import { defineConfig } from 'vitest/config';
import { testBuilds } from './scripts/build/test-builds.mjs';

/**
 * The e2e project raises the inherited test limit from 30 to 120 seconds, and its group order of 1
 * makes it wait for the other two, which default to 0.
 */
export default defineConfig({
  plugins: [testBuilds()],
  test: {
    globalSetup: 'scripts/build/empty-home.mjs',
    testTimeout: 30_000,
    hookTimeout: 60_000,
    projects: [
      { extends: true, test: { name: 'main', include: ['{contracts,main,scripts}/**/*.test.ts'] } },
      {
        extends: true,
        test: {
          name: 'page',
          include: ['renderer/**/*.test.{ts,tsx}'],
          environment: 'jsdom',
          setupFiles: 'renderer/testing/page-setup.ts',
          // Newer versions of Node have a storage of their own, which would hide the test window's.
          execArgv: 'localStorage' in globalThis ? ['--no-experimental-webstorage'] : [],
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 120_000,
          expect: { poll: { timeout: 15_000 } },
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
