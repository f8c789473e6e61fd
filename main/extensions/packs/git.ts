/*
 * Reports the state and the recent commits of the workspace's Git repository. Each call opens the
 * repository anew through the workspace check, then runs Git commands and turns their printed
 * lines into fields. All calls share one runner, which carries the limits on output and time.
 */
import { z } from 'zod';
import { type Git, GitRunner, withoutOwnPrograms } from '../../environments/git-review.ts';
import { countUpTo, type PackContext, packTool, splitLines, textList } from './pack-tool.ts';
import { checkedWorkspacePath } from './workspace-access.ts';

const MAX_CHANGES = 200;

const runner = new GitRunner(undefined, {
  maxBytes: 500_000,
  timeoutMs: 10_000,
  // Both streams count towards one limit: 300,000 bytes of output and 250,000 of errors are too
  // much together.
  overflow: ({ stdout, stderr }, maxBytes) =>
    stdout + stderr > maxBytes ? 'Git 输出超过 500 KB 上限，请在终端中查看。' : undefined,
  silentFailure: (code) => `Git 操作失败（退出码 ${code}）。`,
});

async function openRepository(context: PackContext): Promise<Git> {
  return withoutOwnPrograms(runner.git((await checkedWorkspacePath(context, '.')).root));
}

async function readLines(git: Git, args: string[]): Promise<string[]> {
  // The filter drops the empty piece after the final line break, which would otherwise count as a
  // change or a commit.
  return splitLines((await git.run(args)).stdout.toString()).filter(Boolean);
}

export const tools = [
  packTool({
    name: 'git_status',
    description: '只读获取当前工作区 Git 状态，最多返回 200 条；不刷新索引。',
    input: {},
    output: { branch: z.string(), changes: textList, truncated: z.boolean() },
    async run(_, context) {
      const git = await openRepository(context);
      // With a detached HEAD, Git prints "HEAD" here instead of a branch name.
      const branch = await git.read(['rev-parse', '--abbrev-ref', 'HEAD']);
      // Because of -uno, untracked files are not in the list.
      const changes = await readLines(git, ['status', '--porcelain=v1', '-uno']);
      return { branch, changes: changes.slice(0, MAX_CHANGES), truncated: changes.length > MAX_CHANGES };
    },
  }),
  packTool({
    name: 'git_log',
    description: '只读列出当前工作区最近 1–20 次提交的短哈希、日期和标题。',
    input: { count: countUpTo(20, 10) },
    output: { commits: z.array(z.object({ hash: z.string(), date: z.string(), title: z.string() })) },
    async run({ count }, context) {
      const git = await openRepository(context);
      // The fields are separated by the control character 0x1F, so spaces and punctuation in a
      // commit title don't disturb the split below.
      const lines = await readLines(git, ['log', `--max-count=${count}`, '--pretty=format:%h%x1f%cs%x1f%s']);
      const fields = lines.map((line) => line.split('\u001F'));
      return { commits: fields.map(([hash = '', date = '', title = '']) => ({ hash, date, title })) };
    },
  }),
];
