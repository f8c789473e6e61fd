import { createRequire } from 'node:module';
import { join } from 'node:path';
import { build } from 'vite';
import { root } from '../setup/commands.mjs';
import { entryModules } from './entry-modules.mjs';

/** @type {import('vite').InlineConfig} */
const common = { configFile: false, logLevel: 'error', mode: 'production' };

/**
 * The Markdown parser's browser build decodes entities with a DOM element, which a worker doesn't have.
 * @type {import('vite').Plugin}
 */
const entitiesWithoutDom = {
  name: 'entities-without-dom',
  enforce: 'pre',
  resolveId: (id) => (id === 'decode-named-character-reference' ? createRequire(import.meta.url).resolve(id) : null),
};

/**
 * The entry script asks for the user's records before it imports the components. Fetched only then, their code would
 * wait behind the records.
 * @type {import('vite').Plugin}
 */
const preloadComponents = {
  name: 'preload-components',
  transformIndexHtml(_, { bundle = {} }) {
    const chunk = Object.values(bundle).find(({ type, name }) => type === 'chunk' && name === 'draw-page');
    /** @type {(rel: string, file: string) => import('vite').HtmlTagDescriptor} */
    const link = (rel, file) => ({
      tag: 'link',
      attrs: { rel, crossorigin: true, href: `/${file}` },
      injectTo: 'head',
    });
    if (!chunk) return [];
    const styles = [...(chunk.viteMetadata?.importedCss ?? [])];
    return [link('modulepreload', chunk.fileName), ...styles.map((file) => link('stylesheet', file))];
  },
};

/**
 * Builds the window's page and, beside it, the script that gives the page its bridge.
 * @param {string} outDir
 */
export async function buildPage(outDir) {
  const page = { ...common, root: join(root, 'renderer'), define: { 'process.env.NODE_ENV': '"production"' } };
  await build({
    ...page,
    plugins: [preloadComponents],
    oxc: { jsx: { runtime: 'automatic', development: false } },
    worker: { format: 'es', plugins: () => [entitiesWithoutDom] },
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
 * The path of the pack program is stored with every installed pack, so it must outlive a new build.
 * @param {{ name: string }} chunk
 */
const chunkFileNames = ({ name }) => (name === 'builtin-mcp-server' ? '[name].js' : '[name]-[hash].js');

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
      rolldownOptions: { output: { entryFileNames: 'main.js', chunkFileNames } },
    },
  });
  return join(outDir, 'main.js');
}
