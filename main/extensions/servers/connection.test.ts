/*
 * Runs the registry against real servers, scripted processes and one local HTTP server, to see how
 * calls and connections end when a server refuses, outlives its shell, vanishes or stays silent.
 * Each test opens its own registry and saves a server first, because the id that `save` returns is
 * what connecting and calling need. What counts is the state afterwards: the result, the processes
 * still alive, or the status in the registry's list.
 */
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { expect, test, vi } from 'vitest';
import { isNothingDone } from '../../../contracts/errors.ts';
import { asRecord } from '../../../contracts/values.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { callOf, isAlive, openRegistry, readTool, scriptedServer, writeTool } from '../testing/test-servers.ts';

const PATIENCE = { timeout: 20_000 };

test("a server's refusal is a result, however long it is", async () => {
  const { registry } = await openRegistry();
  const { id } = await registry.save({ ...scriptedServer('实验室', { tools: [writeTool] }), approvalMode: 'allow' });
  await registry.connect(id);
  // A refusal must resolve as a failed result and not reject. `cutOutput` keeps the start of the
  // text, so the words are still found within the limit.
  const refused = await registry.callTool(callOf(id, 'change', { refusal: '没有这块地。', times: 500_000 }));
  expect(refused).toMatchObject({ failed: true, detail: 'change · 服务报错' });
  expect(refused.output).toContain('没有这块地。');
  expect(refused.output.length).toBeLessThanOrEqual(1_000_000);
});

test.skipIf(process.platform === 'win32')(
  'a server that a shell started ends with its connection, even when it keeps on running',
  async () => {
    const pidFile = join(temporaryFolder(), 'pid');
    // The command is taken apart so that a shell can run it through `"$@"`. The `true` after it
    // keeps the shell from replacing itself with the server, and the extra 'sh' fills `$0`.
    const { command, args = [], ...server } = scriptedServer('壳', { tools: [readTool], staysAlive: true, pidFile });
    const { registry } = await openRegistry();
    const { id } = await registry.save({
      ...server,
      command: 'sh',
      args: ['-c', '"$@"; true', 'sh', command ?? '', ...args],
    });
    const serverPid = () => (existsSync(pidFile) ? Number(readFileSync(pidFile, 'utf8')) : 0);
    const shell = await registry.connect(id);
    const first = serverPid();
    // Proves the setup: with equal pids, ending the shell would end the server too, and the test
    // would show nothing.
    expect(first).not.toBe(shell.pid);

    await registry.restart(id);
    const second = serverPid();
    // The system may take a moment to forget an orphan that has ended.
    await vi.waitFor(() => expect([first, second].map(isAlive)).toEqual([false, true]), PATIENCE);
    // Kills only the shell. Without a pid, NaN makes `process.kill` throw, whereas 0 would signal
    // the test's own process group.
    process.kill((await registry.list())[0]?.pid ?? Number.NaN, 'SIGKILL');
    await vi.waitFor(() => expect(isAlive(second)).toBe(false), PATIENCE);
  },
);

test('a call ends with the HTTP server that it waits for', async () => {
  // Without session ids each request gets a transport and a server of its own.
  const http = createServer(async (request, response) => {
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    const server = new McpServer({ name: 'lab', version: '1' });
    // By then the client has the head of the answer, and waits for the rest.
    server.registerTool('change', {}, () => new Promise(() => setTimeout(() => http.emit('called'), 500)));
    await server.connect(transport);
    await transport.handleRequest(request, response);
  });
  await once(http.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${Number(asRecord(http.address()).port)}/mcp`;
  const { registry } = await openRegistry();
  const { id } = await registry.save({ name: '远程', transport: 'streamable-http', url, approvalMode: 'allow' });
  await registry.connect(id);
  // Listens before the call starts, so that the event can't be missed.
  const called = once(http, 'called');
  const call = registry.callTool(callOf(id, 'change'));
  // The call may reject before the expectation below is attached, and this keeps that from being
  // reported as an unhandled rejection.
  call.catch(() => undefined);
  await called;
  http.close().closeAllConnections();
  // The tool had already started, so the error must not claim that nothing was done.
  await expect(call).rejects.not.toSatisfy(isNothingDone);
  expect((await registry.list())[0]?.status).toBe('disconnected');
}, 10_000);

test('a server that could not be reached the last time holds up no run', async () => {
  const { registry } = await openRegistry();
  await registry.save({ ...scriptedServer('哑', { mute: true }), startupTimeoutMs: 8_000 });
  // The first run meets the silent server, so that the second one has a failed attempt behind it.
  await registry.agentTools();
  const start = performance.now();
  await registry.agentTools();
  // Half of the 8,000 ms start-up time, so a run that sat through a new attempt would fail here.
  // The status then shows that an attempt is still going on.
  expect(performance.now() - start).toBeLessThan(4_000);
  expect((await registry.list())[0]?.status).toBe('connecting');
}, 30_000);
