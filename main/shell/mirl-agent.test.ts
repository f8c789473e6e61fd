/*
 * Checks inspectLocalMirlAgent with a temporary home folder and a real HTTP server on the loopback
 * address. Each probe writes a server-info.json and compares the whole status that comes back. The
 * tests follow the inspection's own order: first the file, then the two answers, then the choice
 * of agents.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { inspectLocalMirlAgent } from './mirl-agent.ts';

const probe = (info: unknown) => inspectLocalMirlAgent(temporaryFolder({ 'server-info.json': JSON.stringify(info) }));

async function probeService(health: unknown, agents: unknown, token = 'right') {
  const server = createServer(({ url, headers }, response) => {
    // Health answers any caller, while every other path needs the right token, so a wrong token
    // fails only the agents request.
    response.statusCode = url === '/api/health' || headers.authorization === 'Bearer right' ? 200 : 401;
    response.end(JSON.stringify(url === '/api/health' ? health : agents));
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens; several
  // probes can therefore run at the same time.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return probe({ port: (server.address() as AddressInfo).port, token });
}

test('without a usable file nothing is asked', async () => {
  expect(await inspectLocalMirlAgent(temporaryFolder())).toEqual({ connected: false, reason: 'not-installed' });
  // Each value breaks one rule: no fields at all, a port below 1, a fractional port, and a token
  // one character over the limit of 512.
  for (const info of [null, { port: 0, token: 't' }, { port: 1.5, token: 't' }, { port: 80, token: 't'.repeat(513) }]) {
    expect(await probe(info)).toEqual({ connected: false, reason: 'invalid-server-info' });
  }
});

test('both answers must be as required', async () => {
  const ok = { status: 'ok' };
  // In turn: a refused token, a health status other than ok, and a successful listing whose body
  // is null.
  const failing = [probeService(ok, {}, 'wrong'), probeService({ status: 'starting' }, {}), probeService(ok, null)];
  for (const status of await Promise.all(failing)) expect(status).toEqual({ connected: false, reason: 'unreachable' });
});

test('lists the first hundred agents that have an id and a name', async () => {
  const agents = Array.from({ length: 150 }, (_, index) => ({ id: `${index}`, name: '助手' }));
  // The nameless entry comes first to show that it takes none of the hundred places; the extra
  // field must not come through.
  const listing = { agents: [{ id: 'nameless' }, ...agents.map((agent) => ({ ...agent, secret: 1 }))] };
  const status = await probeService({ status: 'ok', version: '1.2', agent: 7 }, listing);
  expect(status).toEqual({ connected: true, version: '1.2', agents: agents.slice(0, 100) });
});
