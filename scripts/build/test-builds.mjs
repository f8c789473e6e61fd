import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { ENTRY_SUFFIX } from './entry-modules.mjs';
import { buildPage, buildProgram } from './targets.mjs';
import { root } from '../setup/commands.mjs';

const BUILT_PAGE = 'virtual:built-page';

/**
 * Builds what a test asks for, once for each test run: a module imported with `?entry`, or the page.
 * @returns {import('vite').Plugin}
 */
export function testBuilds() {
  const folder = join(root, '.cache', `test-${randomUUID()}`);
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));

  /** @param {string} id */
  async function buildOnce(id) {
    if (id === BUILT_PAGE) return buildPage(join(folder, 'page')).then(() => join(folder, 'page'));
    const source = id.slice(0, -ENTRY_SUFFIX.length);
    return buildProgram(source, join(folder, randomUUID(), basename(source, '.ts')));
  }

  /** @type {Map<string, Promise<string>>} */
  const builds = new Map();
  return {
    name: 'test-builds',
    enforce: 'pre',
    resolveId: (id) => (id === BUILT_PAGE ? id : null),
    async load(id) {
      if (id !== BUILT_PAGE && !id.endsWith(ENTRY_SUFFIX)) return null;
      if (!builds.has(id)) builds.set(id, buildOnce(id));
      return `export default ${JSON.stringify(await builds.get(id))};`;
    },
  };
}
