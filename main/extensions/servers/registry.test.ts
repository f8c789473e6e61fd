import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { isNothingDone } from '../../../contracts/errors.ts';
import type { McpServerInput } from '../../../contracts/extensions.ts';
import { asRecord } from '../../../contracts/values.ts';
import { createSecretStore } from '../../base/secret-store.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { dynamicToolName, McpRegistry, validateInput } from '../mcp.ts';
import {
  callOf,
  isAlive,
  nodeServer,
  openRegistry,
  readTool,
  realServerProgram,
  scriptedServer,
} from '../testing/test-servers.ts';

const local: McpServerInput = { name: '本地', transport: 'stdio', command: 'node' };
const remote: McpServerInput = { name: '远程', transport: 'streamable-http', url: 'https://lab.example/mcp' };
const PATIENCE = { timeout: 20_000 };

describe('configuration', () => {
  test('defaults and limits are applied; arguments keep their repeats, tool lists do not', () => {
    const args = ['--port', ' 3000 ', '--port', '3001'];
    const disabledTools = ['delete、publish， send；', 'a'];
    expect(validateInput({ ...local, disabledTools }).disabledTools).toEqual(['delete', 'publish', 'send', 'a']);
    expect(
      validateInput({ ...local, args, enabledTools: ['a', 'a'], startupTimeoutMs: 500, toolTimeoutMs: 9e5 }),
    ).toMatchObject({
      enabled: true,
      approvalMode: 'prompt',
      args: ['--port', '3000', '--port', '3001'],
      enabledTools: ['a'],
      startupTimeoutMs: 1_000,
      toolTimeoutMs: 600_000,
    });
    expect(validateInput({ ...remote, url: ' http://[::1]:3000 ' }).url).toBe('http://[::1]:3000/');
  });

  test.each([
    [{ ...local, name: ' ' }, 'MCP 服务名称应为 1–80 个字符。'],
    [{ ...local, command: 'a\nb' }, 'STDIO MCP 必须提供有效命令。'],
    [{ ...local, workingDirectory: 'here' }, 'MCP 工作目录必须是绝对路径。'],
    [{ ...local, args: [' '] }, 'MCP 列表项为空或过长。'],
    [{ ...local, environment: { '1A': 'x' } }, 'MCP 环境变量名称无效：1A'],
    [{ ...local, toolTimeoutMs: '5' }, 'MCP 超时必须是有限数值。'],
    [{ ...remote, url: 'http://192.168.1.2/mcp' }, '非本机 MCP 服务必须使用 HTTPS。'],
    [{ ...remote, url: 'https://me@lab.example' }, 'MCP URL 不得内嵌用户名或密码。'],
    [{ ...remote, url: 'file:///mcp' }, 'MCP Streamable HTTP 仅支持 HTTP/HTTPS。'],
  ])('refuses %j', (input, message) => expect(() => validateInput(input)).toThrow(message));

  test.each([
    ['search docs!', 'mcp_ab12cd34_search_docs'],
    ['检索', 'mcp_ab12cd34_tool'],
    ['-_a__b-', 'mcp_ab12cd34_a_b'],
    ['x'.repeat(80), `mcp_ab12cd34_${'x'.repeat(51)}`],
  ])('the tool %s reaches models as %s', (tool, name) => expect(dynamicToolName('ab-12-cd-34-ef', tool)).toBe(name));
});

describe('the state file', () => {
  test('secrets are sealed, survive an update and a restart, and reach only the process', async () => {
    const secrets = createSecretStore(randomBytes(32));
    const sealing = {
      encryptSecrets: (text: string) => secrets.seal(text),
      decryptSecrets: (text: string) => secrets.open(text),
    };
    const first = await openRegistry(sealing);
    const input = { ...scriptedServer('甲', { tools: [readTool] }), environment: { GREETING: 'top-secret' } };
    const { id } = await first.registry.save({ ...input, workingDirectory: temporaryFolder() });
    await first.registry.save({ id, name: '乙', approvalMode: 'allow', workingDirectory: '' });

    const { registry, filePath } = await openRegistry({ ...sealing, filePath: first.filePath });
    const [summary] = await registry.list(true);
    expect(summary).toMatchObject({
      name: '乙',
      environmentKeys: ['GREETING'],
      status: 'connected',
      serverVersion: '2.1',
    });
    expect(summary?.workingDirectory).toBeUndefined();
    expect(JSON.stringify(summary) + readFileSync(filePath, 'utf8')).not.toContain('top-secret');
    expect((await registry.callTool(callOf(id, 'look'))).output).toContain('top-secret');
  });

  test('a change that cannot be written is not kept, and overlapping saves all are', async () => {
    const { registry, filePath } = await openRegistry();
    await expect(registry.save({ ...remote, headers: { 'X-Key': '1' } })).rejects.toThrow('系统安全存储不可用');
    await Promise.all(Array.from({ length: 24 }, () => registry.save(local)));
    await expect(registry.save(local)).rejects.toThrow('最多配置 24 个 MCP 服务。');
    expect(await (await openRegistry({ filePath })).registry.list()).toHaveLength(24);
  });

  test.each([
    ['{"version":2,"servers":[]}', 'MCP 配置版本不受支持。'],
    ['{"version":1,"servers":[{"name":"甲","encryptedSecrets":"AA=="}]}', '无法解密 MCP 服务 甲 的安全配置。'],
    ['{"vers', 'JSON'],
  ])('%s stays untouched, runs go on, and requests tell why', async (text, reason) => {
    const filePath = join(temporaryFolder({ 'servers.json': text }), 'servers.json');
    const registry = new McpRegistry({ filePath, clientVersion: '1' });
    await expect(registry.list()).rejects.toThrow('MCP 运行时尚未初始化。');
    await expect(registry.initialize()).rejects.toThrow(reason);
    await expect(registry.save(local)).rejects.toThrow(reason);
    await expect(registry.list()).rejects.toThrow(filePath);
    expect((await registry.agentTools()).tools).toEqual([]);
    expect(readFileSync(filePath, 'utf8')).toBe(text);
  });
});

describe('connections', () => {
  test('a real server is shared, ends when disabled, and comes back after a kill at the next listing', async () => {
    const { registry } = await openRegistry();
    const input = nodeServer('全部', [realServerProgram('everything'), 'stdio']);
    const { id } = await registry.save({ ...input, approvalMode: 'allow', disabledTools: ['get-env'] });
    const [first, joined] = await Promise.all([registry.connect(id), registry.connect(id)]);
    expect(joined.pid).toBe(first.pid);
    expect(first.tools.filter((tool) => !tool.inputSchemaValid || tool.name === 'get-env')).toEqual([]);
    const image = await registry.callTool(callOf(id, 'get-tiny-image'));
    expect(JSON.parse(image.output).content).toContainEqual({
      type: 'image',
      mimeType: 'image/png',
      bytes: expect.any(Number),
    });

    process.kill(first.pid ?? Number.NaN, 'SIGKILL');
    await vi.waitFor(async () => expect((await registry.list())[0]?.status).toBe('disconnected'), PATIENCE);
    await expect(registry.callTool(callOf(id, 'echo'))).rejects.toSatisfy(isNothingDone);
    expect((await registry.agentTools()).tools).toHaveLength(first.tools.length);

    const { pid } = await registry.connect(id);
    expect(await registry.setEnabled(id, false)).toMatchObject({ status: 'disabled', tools: [] });
    expect(isAlive(pid)).toBe(false);
  });

  test.each([
    ['crashes', () => scriptedServer('坏', { crashAtStart: '缺少 LAB_KEY\n' }), 'Connection closed\n缺少 LAB_KEY'],
    ['is mute', () => ({ ...scriptedServer('坏', { mute: true }), startupTimeoutMs: 1_000 }), '未在 1 秒内响应'],
    ['does not exist', () => ({ ...local, name: '坏', command: 'no-such-program' }), 'ENOENT'],
    ['lists nonsense', () => scriptedServer('坏', { tools: 'none' }), 'MCP 服务未返回有效工具清单。'],
    ['lists 97 tools', () => scriptedServer('坏', { tools: Array(97).fill(readTool) }), '工具数不能超过 96'],
    ['is down', () => ({ ...remote, name: '坏', url: 'http://127.0.0.1:59999/mcp' }), 'fetch failed（ECONNREFUSED）'],
    ['lacks its token', () => ({ ...remote, name: '坏', bearerTokenEnvVar: 'NO_TOKEN' }), '环境变量 NO_TOKEN 未设置'],
  ])('a server that %s is left out, unless it is required', async (_, input, reason) => {
    const { registry } = await openRegistry();
    const { id } = await registry.save(input());
    expect((await registry.agentTools()).tools).toEqual([]);
    expect((await registry.list())[0]).toMatchObject({ status: 'failed', error: expect.stringContaining(reason) });
    await registry.save({ id, required: true });
    await expect(registry.agentTools()).rejects.toThrow('必需 MCP 服务“坏”启动失败：');
  });

  test('quitting does not wait for the handshake of a mute server', async () => {
    const { registry } = await openRegistry();
    const { id } = await registry.save(scriptedServer('哑', { mute: true }));
    const attempt = registry.connect(id).catch(() => 'failed');
    await vi.waitFor(async () => expect((await registry.list())[0]?.status).toBe('connecting'));
    await registry.dispose();
    expect(await attempt).toBe('failed');
  });

  test('a line without end closes the connection', async () => {
    const { registry } = await openRegistry();
    await registry.save(scriptedServer('洪', { flood: 'x' }));
    await registry.list(true);
    const ended = { status: 'disconnected', error: 'MCP 服务的单条消息超过 16 MB 上限。' };
    await vi.waitFor(async () => expect((await registry.list())[0]).toMatchObject(ended), PATIENCE);
  });

  test('a call to a restarted HTTP server fails once, is not sent again, and the next listing connects anew', async () => {
    const sessions = new Map<unknown, StreamableHTTPServerTransport>();
    const tokens = new Set<unknown>();
    let calls = 0;
    const http = createServer(async (request, response) => {
      tokens.add(request.headers.authorization);
      const sessionId = request.headers['mcp-session-id'];
      if (sessionId && !sessions.has(sessionId)) return void response.writeHead(404).end();
      if (sessionId) return sessions.get(sessionId)?.handleRequest(request, response);
      const id = randomUUID();
      const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: () => id });
      sessions.set(id, transport);
      const server = new McpServer({ name: 'lab', version: '1' });
      server.registerTool('change', {}, () => ({ content: [{ type: 'text', text: `call ${++calls}` }] }));
      await server.connect(transport);
      await transport.handleRequest(request, response);
    });
    await once(http.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => {
      http.close().closeAllConnections();
      vi.unstubAllEnvs();
    });
    vi.stubEnv('LAB_TOKEN', 't0ken');
    const { registry } = await openRegistry();
    const url = `http://127.0.0.1:${Number(asRecord(http.address()).port)}/mcp`;
    const { id } = await registry.save({ ...remote, url, bearerTokenEnvVar: 'LAB_TOKEN', approvalMode: 'allow' });
    await registry.connect(id);
    expect((await registry.callTool(callOf(id, 'change'))).output).toContain('call 1');

    sessions.clear();
    await expect(registry.callTool(callOf(id, 'change'))).rejects.not.toSatisfy(isNothingDone);
    expect((await registry.list())[0]?.status).toBe('disconnected');
    await registry.agentTools();
    expect((await registry.callTool(callOf(id, 'change'))).output).toContain('call 2');
    expect([...tokens]).toEqual(['Bearer t0ken']);
  });
});
