// Side effects that can't be taken back: a shell command and a call of an MCP server. Each adds its job to a ledger.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { call } from '../../main/agent/testing/test-engine.ts';
import { posixQuote } from '../../main/environments/terminal/command-script.ts';
import { dynamicToolName } from '../../main/extensions/mcp.ts';
import { scriptedServer, writeTool } from '../../main/extensions/testing/test-servers.ts';
import { temporaryFolder } from '../../main/testing/temporary-folder.ts';
import type { TestApp } from '../harness/app.ts';
import type { Errand } from './field-work.ts';

/** Both linger after their effect, so that kills fall between an effect and its receipt. */
const LINGER_MS = 100;

const linesOf = (path: string) => readFileSync(path, 'utf8').split('\n').filter(Boolean);

export async function openErrands(app: TestApp) {
  const folder = temporaryFolder({ commands: '', calls: '' });
  const [commandLog, callLog] = [join(folder, 'commands'), join(folder, 'calls')];
  const server = await app.call('saveMcpServer', scriptedServer('台账', { tools: [writeTool], callLog }));
  return {
    of: (job: string): Errand[] => [
      {
        call: call('run_workspace_command', {
          command: `echo ${job} >> ${posixQuote(commandLog)}; sleep ${LINGER_MS / 1_000}`,
          purpose: '登记台账',
        }),
        success: { path: 'code', expected: '0' },
      },
      {
        call: call(dynamicToolName(server.id, writeTool.name), { logAs: job, delayMs: LINGER_MS }),
        success: { path: 'ok', expected: 'true' },
      },
    ],
    /** The job of every effect so far. */
    done: () => ({ commands: linesOf(commandLog), outsideCalls: linesOf(callLog) }),
  };
}
