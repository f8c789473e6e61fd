/*
 * Runs the terminal and git tools against a real shell and real repositories in temporary folders.
 * codeServices binds both environments to one root, and openTools merges them with a test's own
 * stubs and parses the JSON that the model would get. The first tests use stubs to check refusals
 * and the error line shown to the user; the later ones run real commands, so the state of the
 * shell carries over between calls in a test. The engine test scripts a whole run in which a
 * failing script is repaired, and the last test follows the files that a command names.
 */
import { expect, onTestFinished, test } from 'vitest';
import { asRecord, parseJson } from '../../../contracts/values.ts';
import { call, calls, openEngine, planActions, read, write } from '../../agent/testing/test-engine.ts';
import { GitReviewService } from '../../environments/git-review.ts';
import { TerminalSessionManager } from '../../environments/terminal.ts';
import { createRepository, isolateGit, writeFiles } from '../../testing/git-repository.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import type { AgentToolServices } from '../services.ts';
import { toolWorkspace } from '../testing.ts';

/**
 * The fixed id 'task' ties runCommand and readTerminal to the same session, so a later read shows
 * what earlier commands printed. HOME points at the test's folder, so whatever the shell looks up
 * there comes from the test and not from the user's account.
 */
function codeServices(root: string): AgentToolServices {
  const terminals = new TerminalSessionManager(temporaryFolder(), undefined, { HOME: root, PATH: process.env.PATH });
  const review = new GitReviewService();
  // Vitest accepts this hook only while a test runs, so codeServices must be called inside a test
  // body and not at module level.
  onTestFinished(() => terminals.dispose());
  return {
    requestApproval: async () => true,
    readTerminal: () => terminals.inspect('task', root),
    runCommand: (command, timeoutMs, signal) => terminals.execute('task', root, command, timeoutMs, signal),
    inspectGitReview: (selection) => review.inspect(root, selection),
    readGitDiff: (request) => review.readDiff(root, request),
  };
}

function openTools() {
  const { root, run } = toolWorkspace();
  const services = codeServices(root);
  return {
    root,
    run: async (name: string, args: object = {}, more: AgentToolServices = {}) => {
      // The test's own services are spread last, so a stub such as requestApproval replaces the
      // real one while the others stay in place.
      const result = await run(name, args, { ...services, ...more });
      // Parsing comes after the await, so a refused call rejects with the tool's own error and
      // never reaches the parser.
      return { ...result, record: asRecord(parseJson(result.output)) };
    },
  };
}

// The bad values sit just outside a rule: 4,001 characters against a limit of 4,000, 200 seconds
// against 5–120, a path of one blank. Only the last row has valid arguments and gets as far as the
// approval.
test.each([
  ['inspect_git_changes', { scope: 'Staged' }, 'Git 审查范围无效。'],
  ['read_git_diff', { scope: 'staged', path: ' ' }, '缺少工具参数：path。'],
  ['run_workspace_command', { command: 'x'.repeat(4_001), purpose: '试' }, '单条终端命令不能超过 4000 个字符。'],
  [
    'run_workspace_command',
    { command: 'x', purpose: '试', timeoutSeconds: 200 },
    'timeoutSeconds 必须是 5–120 之间的整数。',
  ],
  ['run_workspace_command', { command: 'x', purpose: '试' }, '用户未授权运行这条终端命令。'],
])('%s refuses case %# without an effect', async (name, args, message) => {
  // Approval is denied in every row. The argument errors still show their own messages, which
  // proves that checking comes before asking the user.
  const refused = openTools().run(name, args, { requestApproval: async () => false });
  await expect(refused).rejects.toMatchObject({ message, nothingDone: true });
});

// Each row pairs an error output with the one line worth showing. Closing lines such as "Execution
// halted" are passed over, a heading that ends in a colon gives way to the message below it, and
// text of no known form is shown as it is.
test.each([
  [
    'Error in file(file, "rt") : cannot open the connection\nCalls: read.csv\nExecution halted',
    'Error in file(file, "rt") : cannot open the connection',
  ],
  ["Error in mean(x) :\n  object 'x' not found\nExecution halted", "object 'x' not found"],
  ['Traceback (most recent call last):\n  File "a.py", line 2\nKeyError: \'pH\'\n', "KeyError: 'pH'"],
  ['缺少列', '缺少列'],
])('the user reads what went wrong in a command (%#)', async (stderr, line) => {
  // Code 1 without a printed exit code makes the detail take the error line instead of the output
  // sizes.
  const runCommand = async () => ({ code: 1, stdout: '', stderr });
  const result = await openTools().run('run_workspace_command', { command: 'x', purpose: '试' }, { runCommand });
  expect(result.detail).toBe(`终端退出码：1；${line}`);
});

test('a command gives the start and the end of its output, a failed one the end', async () => {
  const { run } = openTools();
  const command = (text: string) => run('run_workspace_command', { command: text, purpose: '试' });
  // The parentheses run exit 1 in a subshell, so the session survives. The last echo prints that 1
  // and itself exits with 0, hence code 0 and failed false beside a detail that reports 1.
  const long = await command(`seq 1 40000; echo "KeyError: 'pH'"; (exit 1); echo "退出码 $?"`);
  expect(long).toMatchObject({
    failed: false,
    detail: "终端退出码：1；KeyError: 'pH'",
    record: { code: 0, truncated: true, backend: 'local-approved' },
  });
  // seq 1 40000 prints 228,894 characters with one newline per number, far above the 120,000 kept.
  // The pattern wants both ends and the omission line between them, and \s+ leaves the exact line
  // ends open.
  expect(long.record.stdout).toMatch(
    /^1\s+2\s[^]*……\n（中间省略 \d+ 个字符）\n……[^]*\s40000\s+KeyError: 'pH'\s+退出码 1\s+$/,
  );

  // Here exit 1 ends the session's own shell. The call still returns a result, with the message
  // about the ended session as its stderr.
  const failed = await command('seq 1 40000; echo 缺少列; exit 1');
  expect(failed).toMatchObject({
    failed: true,
    label: '终端命令已结束',
    record: { code: 1, stderr: '终端会话已退出（代码 1）。' },
  });
  // A failed command gets a much shorter extract than a successful one, but its last lines must
  // survive, because the cause stands there.
  expect([failed.output.length < 3_500, failed.record.stdout]).toEqual([
    true,
    expect.stringContaining('40000\n缺少列'),
  ]);
  // The output of the ended shell can still be read, cut to its last 120,000 characters.
  const { record } = await run('read_terminal_session');
  expect([record.status, record.truncated, String(record.output).length]).toEqual(['exited', true, 120_000]);
});

test('the user sees where a command starts, and the model where else it has ended', async () => {
  const { run, root } = openTools();
  const asked: unknown[] = [];
  // push returns the new length, which is at least 1, so this one expression records the draft and
  // approves it.
  const requestApproval: AgentToolServices['requestApproval'] = async (draft) => Boolean(asked.push(draft.arguments));
  const endOf = async (command: string) =>
    (await run('run_workspace_command', { command, purpose: '试' }, { requestApproval })).record.cwd;
  // A cwd equal to the project folder is left out of the JSON and reads as undefined; only 'cd /'
  // ends somewhere worth reporting.
  expect([await endOf('true'), await endOf('cd /')]).toEqual([undefined, '/']);
  expect(asked[0]).toMatchObject({ command: 'true', workingFolder: root });
});

test('the git tools read the real repository, within bounds', async () => {
  isolateGit();
  const { root, run } = openTools();
  expect(await run('inspect_git_changes')).toMatchObject({ failed: false, detail: '未暂存更改：0 个文件，+0 / -0。' });
  // The name starts with a blank on purpose, and the 50,000 lines of four characters make 200,000
  // characters, more than one diff may return.
  writeFiles(createRepository({}, root), { ' 产量.csv': '5.2\n'.repeat(50_000) });
  expect((await run('inspect_git_changes')).detail).toBe('未暂存更改：1 个文件，+50000 / -0。');
  expect(await run('inspect_git_changes', { scope: 'branch' })).toMatchObject({
    failed: true,
    label: 'Git 审查范围不可用',
  });
  // Trimming the path would ask for a different file, so the blank has to reach the service.
  const { record } = await run('read_git_diff', { scope: 'unstaged', path: ' 产量.csv' });
  expect([String(record.diff).length, record.truncated]).toEqual([120_000, true]);
});

test('in a run, a command that ended its shell runs again after the fix', async () => {
  const { run, root, model } = await openEngine({ files: { 'check.sh': 'seq 1 3000; echo 第三行有误; exit 1' } });
  // The leading dot runs the script inside the session's shell, so its exit 1 ends that shell. The
  // second check can pass only if a new one is started.
  const check = call('run_workspace_command', { command: '. ./check.sh', purpose: '运行检查' });
  const passes: [string, Record<string, unknown>] = [
    'run_workspace_command',
    { kind: 'json-equals', path: 'code', expected: '0' },
  ];
  // The entries are the model's replies in order: plan, failing check, reading the script, a new
  // plan that includes the file, the repair, the passing check, a last read and the answer.
  const { task, labels } = await run(
    '运行命令 check.sh，失败就修改脚本文件并重新运行',
    [
      calls(planActions(passes)),
      calls(check),
      calls(read('check.sh')),
      calls(planActions('check.sh', passes)),
      calls(write('check.sh', 'echo 通过')),
      calls(check),
      calls(read('check.sh')),
      '脚本已修正，检查通过。',
    ],
    { services: codeServices(root) },
  );
  expect(task.status).toBe('completed');
  expect(labels).toEqual(expect.arrayContaining(['终端命令已结束', '完成终端命令']));
  // Result 1 is the first check, after the plan at 0. Its error text must still be in the last
  // request to the model.
  expect(model.requests.at(-1)?.toolResults[1]).toContain('第三行有误');
  expect(task.messages.at(-1)?.content).toBe('脚本已修正，检查通过。');
});

test('the files that a command names are results, and can be taken back even when it fails', async () => {
  const { root, run } = toolWorkspace({ '总结.docx': 'old' });
  const services = codeServices(root);
  // './总结.docx' must come back as '总结.docx', and never.txt, which no command writes, must appear
  // in neither list.
  const files = ['./总结.docx', '总结.pdf', 'never.txt'];
  const command = (text: string) => ({ command: text, purpose: '改报告', files });
  const done = await run('run_workspace_command', command('printf new > 总结.docx; printf p > 总结.pdf'), services);
  expect(done.artifacts?.map(({ path }) => path)).toEqual(['总结.docx', '总结.pdf']);
  expect(done.changes).toMatchObject([
    { path: '总结.docx', operation: 'modified', reversible: true, afterBytes: 3 },
    { path: '总结.pdf', operation: 'added', reversible: true },
  ]);
  // false gives a nonzero code without ending the shell. The overwritten report is still listed as
  // reversible, and the PDF is absent because this command leaves it alone.
  const failed = await run('run_workspace_command', command('printf broken > 总结.docx; false'), services);
  expect(failed).toMatchObject({ failed: true, changes: [{ path: '总结.docx', reversible: true }] });
});
