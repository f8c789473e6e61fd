/*
 * Builds the page, then the main program, into separate folders, since each build empties its own.
 */
import { join } from 'node:path';
import { buildPage, buildProgram } from './build/targets.mjs';
import { root } from './setup/commands.mjs';

await buildPage(join(root, 'dist', 'page'));
await buildProgram(join(root, 'main', 'shell', 'main.ts'), join(root, 'dist', 'main'));
