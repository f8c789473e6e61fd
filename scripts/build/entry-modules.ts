import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build, type Plugin } from 'vite';

const SUFFIX = '?entry';

/**
 * `import file from './pdf.worker.ts?entry'` gives the path of that module as a program of its own, for a worker
 * thread or a child process. A build emits it as a chunk. Tests bundle it on first use, since Node 20 runs no
 * TypeScript.
 */
export function entryModules(root: string): Plugin {
  const testFolder = join(root, '.cache', `entries-${randomUUID()}`);
  let isBuild = false;

  async function bundleForTests(source: string, name: string): Promise<string> {
    const outDir = join(testFolder, name);
    await build({
      root,
      configFile: false,
      logLevel: 'error',
      plugins: [entryModules(root)],
      build: { ssr: source, outDir, target: 'node20', rolldownOptions: { output: { entryFileNames: `${name}.js` } } },
    });
    return join(outDir, `${name}.js`);
  }

  return {
    name: 'entry-modules',
    enforce: 'pre',
    configResolved(config) {
      isBuild = config.command === 'build';
      if (!isBuild) process.once('exit', () => rmSync(testFolder, { recursive: true, force: true }));
    },
    async load(id) {
      if (!id.endsWith(SUFFIX)) return null;
      const source = id.slice(0, -SUFFIX.length);
      const name = basename(source, '.ts');
      if (!isBuild) return `export default ${JSON.stringify(await bundleForTests(source, name))};`;
      const chunk = this.emitFile({ type: 'chunk', id: source, name });
      return `import { fileURLToPath } from 'node:url'; export default fileURLToPath(import.meta.ROLLUP_FILE_URL_${chunk});`;
    },
  };
}
