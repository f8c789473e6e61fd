// `npm run bench` measures everything, `npm run bench store` one room.

import { runTool } from './setup/commands.mjs';
import { setUp } from './setup/set-up.mjs';

setUp();
process.exitCode = runTool('vitest', ['run', '-c', 'vitest.bench.config.ts', ...process.argv.slice(2)]) ? 0 : 1;
