import { join } from 'node:path';
import { build } from 'vite';
import { root } from '../setup/commands.mjs';
import { entryModules } from './entry-modules.mjs';

/** @type {import('vite').InlineConfig} */
const common = { configFile: false, logLevel: 'error', mode: 'production' };

/**
 * Builds the window's page and, beside it, the script that gives the page its bridge.
 * @param {string} outDir
 */
export async function buildPage(outDir) {
  const page = { ...common, root: join(root, 'renderer'), define: { 'process.env.NODE_ENV': '"production"' } };
  await build({
    ...page,
    oxc: { jsx: { runtime: 'automatic', development: false } },
    worker: { format: 'es' },
    build: {
      outDir,
      emptyOutDir: true,
      target: 'esnext',
      modulePreload: { polyfill: false },
      reportCompressedSize: false,
    },
  });
  await build({
    ...page,
    build: {
      outDir,
      emptyOutDir: false,
      lib: { entry: 'bridge/preload.ts', formats: ['iife'], name: 'preload', fileName: () => 'preload.js' },
    },
  });
}

/**
 * Builds one Node program with its workers. Packages stay outside the bundle.
 * @param {string} source
 * @param {string} outDir
 * @returns {Promise<string>} the program's file
 */
export async function buildProgram(source, outDir) {
  await build({
    ...common,
    root,
    plugins: [entryModules()],
    build: {
      ssr: source,
      outDir,
      emptyOutDir: true,
      target: 'node20',
      sourcemap: true,
      rolldownOptions: { output: { entryFileNames: 'main.js', chunkFileNames: '[name]-[hash].js' } },
    },
  });
  return join(outDir, 'main.js');
}
