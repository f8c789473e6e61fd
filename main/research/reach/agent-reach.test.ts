import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import {
  type AgentReachStatus,
  inspectAgentReach,
  planAgentReachQuery,
  queryAgentReach,
  runAgentReachCommand,
} from '../agent-reach.ts';
import { findWindowsProgram } from './windows-program.ts';

afterEach(() => vi.unstubAllEnvs());

/** Makes these Node scripts the only programs on the search path. */
function install(scripts: Record<string, string>): void {
  const files = Object.entries(scripts).map(([name, script]) => [name, `#!${process.execPath}\n${script}`]);
  const folder = temporaryFolder(Object.fromEntries(files));
  for (const name of Object.keys(scripts)) chmodSync(join(folder, name), 0o755);
  vi.stubEnv('PATH', folder);
}

const tool = (report: unknown) =>
  `console.log(process.argv[2] === '--version' ? 'Agent Reach v1.5.0' : ${JSON.stringify(JSON.stringify(report))})`;

function plan(channel: string, activeBackend: string, operation: string, target: string): string {
  const entry = { status: 'ok', name: channel, message: '', tier: 0, backends: [], activeBackend };
  const status: AgentReachStatus = { installed: true, checkedAt: '', channels: { [channel]: entry } };
  const { executable, args } = planAgentReachQuery({ channel, operation, target, limit: 25 }, status, {});
  return [executable, ...args].join('|');
}

test.each([
  ['github', 'gh CLI', 'read', 'https://github.com/a/b.js/', /^gh\|repo\|view\|a\/b\.js\|--json/],
  ['youtube', 'yt-dlp', 'search', 'soil ph', /^yt-dlp\|--print\|%\(\.\{id,.*\}\)j\|ytsearch10:soil ph$/],
  [
    'bilibili',
    'OpenCLI',
    'read',
    'https://www.bilibili.com/video/BV1xx411c7mD?p=1',
    /^opencli\|bilibili\|video\|BV1xx411c7mD\|-f\|yaml$/,
  ],
  ['xiaohongshu', 'xhs-cli (0.3)', 'search', '堆肥', /^xhs\|search\|堆肥$/],
])('plans %s through %s', (channel, backend, operation, target, command) => {
  expect(plan(channel, backend, operation, target)).toMatch(command);
});

test.each([
  ['github', 'gh CLI', 'search', '－－web', '查询内容无效或过长'],
  ['github', 'gh CLI', 'delete', 'a/b', '仅支持只读'],
  ['github', 'gh CLI', 'read', 'https://github.com/a/b/issues', 'owner/repo'],
  ['github', 'gh CLI', 'read', 'https://github.com/-R/b', 'owner/repo'],
  ['youtube', 'yt-dlp', 'read', 'https://notyoutube.com/x', 'URL 与所选渠道不匹配'],
  ['youtube', 'yt-dlp', 'read', 'https://me@youtube.com/x', '不含凭据'],
  ['twitter', 'twitter-cli', 'search', 'soil', 'TWITTER_AUTH_TOKEN'],
  ['xiaohongshu', 'xiaohongshu-mcp', 'read', 'x', 'feed_id'],
  ['rss', 'feedparser', 'read', 'x', 'rss 当前的后端没有可安全自动调用的读取命令'],
])('refuses %s through %s: %s %s', (channel, backend, operation, target, refusal) => {
  expect(() => plan(channel, backend, operation, target)).toThrow(refusal);
});

test("a package manager's command script is replaced by the program that it names", async () => {
  const folder = temporaryFolder({
    'opencli.cmd': '"%_prog%"  "%dp0%\\node_modules\\opencli\\main.js" %*',
    'bili.cmd': 'python -m bili %*',
  });
  expect(await findWindowsProgram('opencli', folder)).toEqual({
    file: process.execPath,
    leadingArgs: [join(folder, 'node_modules/opencli/main.js')],
  });
  await expect(findWindowsProgram('bili', folder)).rejects.toThrow('无法安全调用');
  await expect(findWindowsProgram('gh', folder)).rejects.toMatchObject({ code: 'ENOENT' });
});

describe.skipIf(process.platform === 'win32')('with programs on the search path', () => {
  test('a query follows the health check, and no shell sees its target', async () => {
    install({
      'agent-reach': tool({
        github: { status: 'ok', active_backend: 'gh CLI' },
        rss: { status: 'odd', tier: '1' },
        other: {},
      }),
      gh: "console.log(process.argv[4].padEnd(50_000, '.'))",
    });
    const status = await inspectAgentReach();
    expect(status).toMatchObject({
      installed: true,
      version: '1.5.0',
      channels: { rss: { status: 'error', name: 'rss', tier: 2 } },
    });
    expect(Object.keys(status.channels)).toEqual(['github', 'rss']);
    const result = await queryAgentReach({ channel: 'github', operation: 'search', target: '$(id); "x"' }, status);
    expect(result).toMatchObject({ backend: 'gh CLI', truncated: true, content: '$(id); "x"'.padEnd(40_000, '.') });
  });

  test('a missing or confused tool is a status, and a stop is a failure', async () => {
    install({});
    expect(await inspectAgentReach()).toMatchObject({
      installed: false,
      error: '未安装 Agent Reach，或命令未加入 PATH。',
    });
    install({ 'agent-reach': tool([]) });
    expect((await inspectAgentReach()).error).toBe(
      'Agent Reach 已安装，但体检失败：Agent Reach doctor 返回无效 JSON。',
    );
    install({ 'agent-reach': 'setInterval(() => {}, 1000)' });
    await expect(inspectAgentReach(undefined, AbortSignal.timeout(50))).rejects.toMatchObject({ name: 'AbortError' });
  });

  test.each([
    ["setInterval(() => console.log('x'.repeat(50_000)), 1)", 20_000, 'gh 输出超过安全上限。'],
    ['setInterval(() => {}, 1000)', 100, 'gh 运行超时。'],
    ["process.stderr.write('not\\n  logged in'); process.exitCode = 2", 20_000, 'gh 退出码 2：not logged in'],
  ])('the program %s fails', async (script, timeoutMs, message) => {
    install({ gh: script });
    await expect(runAgentReachCommand('gh', [], timeoutMs)).rejects.toThrow(message);
  });
});
