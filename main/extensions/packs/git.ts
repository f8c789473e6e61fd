import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { z } from 'zod';
import { countUpTo, type PackContext, packTool, splitLines, textList } from './pack-tool.ts';
import { checkedWorkspacePath } from './workspace-access.ts';

const TIMEOUT_MS = 10_000;
const MAX_OUTPUT_BYTES = 500_000;
const MAX_CHANGES = 200;

async function gitLines(context: PackContext, args: string[]): Promise<string[]> {
  const { stdout } = await promisify(execFile)('git', ['--no-pager', ...args], {
    cwd: (await checkedWorkspacePath(context, '.')).root,
    // Without optional locks git doesn't refresh the index.
    env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
    timeout: TIMEOUT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
    windowsHide: true,
  });
  return splitLines(stdout).filter(Boolean);
}

export const tools = [
  packTool({
    name: 'git_status',
    description: '只读获取当前工作区 Git 状态，最多返回 200 条；不刷新索引。',
    input: {},
    output: { branch: z.string(), changes: textList, truncated: z.boolean() },
    async run(_, context) {
      const [branch = ''] = await gitLines(context, ['rev-parse', '--abbrev-ref', 'HEAD']);
      const changes = await gitLines(context, ['-c', 'core.quotePath=false', 'status', '--porcelain=v1', '-uno']);
      return { branch: branch.trim(), changes: changes.slice(0, MAX_CHANGES), truncated: changes.length > MAX_CHANGES };
    },
  }),
  packTool({
    name: 'git_log',
    description: '只读列出当前工作区最近 1–20 次提交的短哈希、日期和标题。',
    input: { count: countUpTo(20, 10) },
    output: { commits: z.array(z.object({ hash: z.string(), date: z.string(), title: z.string() })) },
    async run({ count }, context) {
      const lines = await gitLines(context, ['log', `--max-count=${count}`, '--pretty=format:%h%x1f%cs%x1f%s']);
      const fields = lines.map((line) => line.split('\u001F'));
      return { commits: fields.map(([hash = '', date = '', title = '']) => ({ hash, date, title })) };
    },
  }),
];
