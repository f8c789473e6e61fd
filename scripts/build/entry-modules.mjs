import { basename } from 'node:path';

export const ENTRY_SUFFIX = '?entry';

/**
 * `import file from './pdf.worker.ts?entry'` gives the path of that module as a program of its own, for a worker
 * thread or a child process.
 * @returns {import('vite').Plugin}
 */
export function entryModules() {
  return {
    name: 'entry-modules',
    enforce: 'pre',
    load(id) {
      if (!id.endsWith(ENTRY_SUFFIX)) return null;
      const source = id.slice(0, -ENTRY_SUFFIX.length);
      const chunk = this.emitFile({ type: 'chunk', id: source, name: basename(source, '.ts') });
      return `import { fileURLToPath } from 'node:url'; export default fileURLToPath(import.meta.ROLLUP_FILE_URL_${chunk});`;
    },
    // Vite would make the address a web path from the site's root.
    resolveFileUrl: ({ relativePath }) => `new URL(${JSON.stringify(relativePath)}, import.meta.url).href`,
  };
}
