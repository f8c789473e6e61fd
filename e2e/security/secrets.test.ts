// Services that quote the secrets they were given.

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import type { DesktopBridge } from '../../contracts/bridge.ts';
import type { ProviderProtocol } from '../../contracts/settings.ts';
import { readTool, scriptedServer } from '../../main/extensions/testing/test-servers.ts';
import type { Reply } from '../../main/testing/model-service.ts';
import { temporaryFolder } from '../../main/testing/temporary-folder.ts';
import { createWorker } from '../drills/field-work.ts';
import { filesHolding } from '../drills/state-files.ts';
import { launchApp, type TestApp } from '../harness/app.ts';

/**
 * Made of letters, digits and a hyphen, so JSON, headers and regular expressions carry it
 * unchanged and a plain search finds it.
 */
const SECRET = 'sk-7Hq2LmX9vB4nR8tY1cW6zK3pD5fJ0gA';
/** A quotation may be cut short, so its beginning is enough of a leak. */
const TRACE = SECRET.slice(0, 16);

/** A server that refuses every request and quotes its headers. */
async function startTelltale(): Promise<string> {
  const server = createServer((request, response) => {
    response.writeHead(400).end(`refused ${request.headers.authorization}`);
  });
  // Port 0 lets the system choose a free port, which is read from `server.address()` afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // `close()` alone waits for open connections, and clients may keep theirs alive, so these are
  // cut as well.
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * Must be called before the runs whose events matter, since it records only from then on. The list
 * lives in the page's `window`, so a reload would lose it. The returned function fetches what has
 * gathered so far.
 */
async function watchEvents({ page }: TestApp): Promise<() => Promise<unknown>> {
  await page.evaluate(() => {
    const [bridge, events]: [DesktopBridge, unknown[]] = [Reflect.get(window, 'quillfen'), []];
    bridge.onAgentEvent((event) => events.push(event));
    Object.assign(window, { events });
  });
  return () => page.evaluate('events');
}

/**
 * Has to be the last step of a test because it stops the application. Callers fetch events
 * beforehand, while the page still exists.
 */
async function expectNoTrace(app: TestApp, seenByPage: unknown[], trace = TRACE): Promise<void> {
  const seen = JSON.stringify([seenByPage, await app.call('bootstrap')]);
  // Up to 80 characters before the trace are matched too, so a failure shows where it was quoted.
  // With `g`, `match` returns null when nothing is found.
  expect(seen.match(new RegExp(`.{0,80}${trace}`, 'g'))).toBeNull();
  // Stopping first means that the log and files are read after the application's last writes.
  await app.stop();
  expect(app.errorLog).not.toContain(trace);
  expect(filesHolding(app.home, trace)).toEqual([]);
}

/**
 * Turns a rejection into its message, so the error text is searched like any other answer.
 */
const failureOf = (error: Error) => error.message;

test('an API key that its service quotes reaches no page, log or file', async () => {
  const app = await launchApp({ script: [] });
  const events = await watchEvents(app);
  const taskId = await createWorker(app);
  const seen: unknown[] = [];
  // The key turns up in error bodies, a success body, an answer's text and a stream error. In the
  // `anthropic` reply it starts after 221 characters: a cut at 240 would leave 19 characters of
  // it, still enough to contain the 16 of `TRACE`.
  const quotations: [ProviderProtocol, Reply][] = [
    ['openai-compatible', { status: 400, body: { error: { message: `Incorrect key provided: ${SECRET}` } } }],
    ['anthropic', { status: 400, body: `${'x'.repeat(220)} ${SECRET}` }],
    ['openai-responses', { body: `unknown token ${SECRET}` }],
    ['bedrock', { status: 400, body: { message: `no such token: ${SECRET}` } }],
    ['google', `你的密钥 ${SECRET} 已欠费。`],
    ['openai-compatible', { text: '…', streamError: `bad token ${SECRET}` }],
  ];
  for (const [protocol, reply] of quotations) {
    // Saved anew for each protocol, and the reply is queued before the run that will consume it.
    await app.call('saveProvider', app.model.providerInput({ protocol, apiKey: SECRET, requiresApiKey: true }));
    app.model.enqueue(reply);
    await app.call('startRun', { taskId, prompt: '你好' });
    seen.push(await app.waitForTask(taskId), await app.call('getRunDiagnostics', { taskId }));
  }
  // Proves that the service's message did reach the page without its key. If errors were simply
  // swallowed, the search for traces would prove little.
  expect(JSON.stringify(seen)).toContain('Incorrect key provided');

  const baseUrl = await startTelltale();
  // The second key is no valid header value, and the HTTP client quotes it in its own complaint.
  for (const apiKey of [SECRET, `${SECRET}\nrest`]) {
    const provider = app.model.providerInput({ baseUrl, apiKey, requiresApiKey: true });
    await app.call('saveProvider', provider);
    seen.push(await app.call('probeProvider', 'scripted'));
    seen.push(
      await app.call('refreshProviderCatalog', {
        ...provider,
        id: 'scripted',
        requiresApiKey: true,
        apiKey: '',
        force: true,
      }),
    );
  }
  await expectNoTrace(app, [seen, await events()]);
});

test('the secrets of an outside tool server stay secret when it prints, returns or quotes them', async () => {
  const app = await launchApp({
    script({ toolNames, toolResults }) {
      // The offered name need not be exactly `look`, so it is searched for. The tool is called
      // once: as soon as a result is present, the script gives a plain answer.
      const name = toolNames.find((offered) => offered.includes('look'));
      return name && toolResults.length === 0 ? { toolCalls: [{ name }] } : '好的。';
    },
  });
  const events = await watchEvents(app);
  // The second value holds the secret inside a longer text, so hiding only whole values would not
  // be enough.
  const environment = { WEATHER_TOKEN: SECRET, GREETING: `token ${SECRET}` };
  const printing = 'data:text/javascript,console.error(process.env.WEATHER_TOKEN)';
  const server = scriptedServer('气象站', { tools: [readTool], instructions: `Use ${SECRET}` });
  // `--import` is a Node option and must precede the server's own arguments. It makes the process
  // print the token to its error output before the server's code runs.
  await app.call('saveMcpServer', { ...server, args: [`--import=${printing}`, ...(server.args ?? [])], environment });
  const remote = await app.call('saveMcpServer', {
    name: '远程',
    transport: 'streamable-http',
    url: await startTelltale(),
    headers: { Authorization: `Bearer ${SECRET}` },
  });
  // The remote server refuses and quotes its Authorization header, so a failure message is as
  // welcome here as a result.
  const seen: unknown[] = [await app.call('restartMcpServer', remote.id).catch(failureOf)];
  const taskId = await createWorker(app);
  await app.call('startRun', { taskId, prompt: '用 MCP 气象站的 look 工具查看项目的天气' });
  await app.waitForTask(taskId);
  // The request bodies are included because the secret must not reach the model either.
  seen.push(
    await app.call('listMcpServers'),
    app.model.requests.map(({ body }) => body),
  );
  // The greeting came back with its harmless part intact, so the tool really ran.
  expect(app.model.requests.at(-1)?.toolResults[0]).toContain('token ');
  await expectNoTrace(app, [seen, await events()]);
});

test("the vault's key is given only when asked for, and lies in no file", async () => {
  const [app, disk] = [await launchApp({ script: [] }), temporaryFolder()];
  await app.call('saveProvider', app.model.providerInput({ apiKey: SECRET }));
  await app.call('createLocalIdentity', '林研究员');
  app.answerNextDialog([disk]);
  const connected = await app.call('chooseVaultFolder');
  const { syncSelection } = await app.call('getLocalVault');
  // With API keys selected, the snapshot carries the provider's key, which makes the search of the
  // vault folder meaningful.
  await app.call('updateVaultSyncSelection', { ...syncSelection, apiKeys: true });
  const synced = await app.call('syncLocalVault');
  const key = await app.call('getVaultRecoveryKey');

  // `key` itself is left out of the list, since that call did ask for it. The answers of the other
  // calls must not contain it.
  await expectNoTrace(app, [connected, synced], key);
  expect([key, TRACE].flatMap((secret) => [...filesHolding(disk, secret), ...filesHolding(app.home, secret)])).toEqual(
    [],
  );
});
