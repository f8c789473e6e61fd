/*
 * Imports the main program dynamically, after `setUp`, which may first build it.
 */
import { pathToFileURL } from 'node:url';
import { mainProgram } from './setup/fresh-build.mjs';
import { setUp } from './setup/set-up.mjs';

setUp();
await import(pathToFileURL(mainProgram).href);
