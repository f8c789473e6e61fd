/*
 * Drives real shells through the session manager and checks results, transcripts, events and the
 * files left on disk. A helper gives each test its own manager with temporary root, home and
 * project folders, and disposes of it at the end. Commands for one task share one shell and wait
 * their turn, so several tests send a few at once and then follow the fate of each. Progress is
 * found by polling the transcript or the disk. The grouped tests run in bash and zsh, where
 * installed; the rest use bash.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { TerminalEvent } from '../../contracts/terminal.ts';
import { POSIX_SOURCING_LINE } from '../base/platform.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { TerminalSessionManager } from './terminal.ts';

const TASK = 'task-1';
const PATIENCE = { timeout: 20_000 };
/** Like R: it outlives Ctrl-C, and ends at the line "quit". */
const STUBBORN = `sh -c 'trap "" INT TERM; echo 程序$$就绪; while read line; [ "$line" != quit ]; do echo "收到$line"; done'`;

function openTerminal(
  SHELL = '/bin/bash',
  root = temporaryFolder(),
  workspace = temporaryFolder({ '子 目录/a': '' }),
  more: NodeJS.ProcessEnv = {},
) {
  const greeting = 'echo 欢迎; PS1="提示符> "';
  // Bash reads one of these files and zsh the other, so the same home serves both shells.
  const HOME = temporaryFolder({ '.bash_profile': greeting, '.zshrc': greeting });
  // Built by hand instead of copied from the test process, so a developer's own settings don't
  // leak in. The first test expects `npm_config_prefix` to be missing from the shell.
  const env = { SHELL, HOME, PATH: process.env.PATH, LANG: 'C.UTF-8', npm_config_prefix: '/npm', ...more };
  const events: TerminalEvent[] = [];
  const manager = new TerminalSessionManager(root, (event) => events.push(event), env);
  onTestFinished(() => manager.dispose());
  const inspect = () => manager.inspect(TASK, workspace);
  const printed = (text: string | RegExp) =>
    vi.waitFor(async () => {
      const { output } = await inspect();
      expect(output).toMatch(text);
      return output;
    }, PATIENCE);
  return {
    manager,
    root,
    home: HOME,
    workspace,
    events,
    inspect,
    printed,
    run: (command: string, timeoutMs?: number, signal?: AbortSignal) =>
      manager.execute(TASK, workspace, command, timeoutMs, signal),
    // The echoed command line shows `$$` where the running program prints digits, so the pattern
    // can't match before the program has really started.
    stubbornPid: async () => Number(/程序(\d+)就绪/.exec(await printed(/程序\d+就绪/))?.[1]),
  };
}

/**
 * Takes the rejection as soon as the command is sent, so it never counts as unhandled while the
 * test waits for something else. A command that succeeds fails the test.
 */
const failureOf = (running: Promise<unknown>) =>
  running.then(
    () => expect.unreachable(),
    (error: unknown) => error,
  );
/**
 * Signal 0 delivers nothing and only asks whether the process exists; `ESRCH` means that it is
 * gone.
 */
const ended = (pid: number) => vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), PATIENCE);

describe.each(['/bin/bash', '/bin/zsh'])('%s', (shell) => {
  const testWithShell = test.skipIf(!existsSync(shell));

  testWithShell('keeps folder and variables from command to command, in the order of sending', async () => {
    const { run, workspace, inspect, events } = openTerminal(shell);
    // Sent together on purpose: the second command can only print the right values if it runs
    // after the first, in the same shell.
    const results = await Promise.all([
      run(`export CROP='冬"小麦'; cd '子 目录'; echo "it's"`),
      run('echo "$CROP|$PAGER|$npm_config_prefix|$QUILLFEN_TASK_ID" >&2; (exit 7)'),
    ]);
    // The second command prints to stderr, yet its text is in `stdout`, because a terminal has a
    // single output stream. `(exit 7)` ends just a subshell, so the session stays ready.
    expect(results.map(({ code, stdout, cwd }) => [code, stdout.trim(), cwd])).toEqual([
      [0, "it's", join(workspace, '子 目录')],
      [7, '冬"小麦|cat||task-1', join(workspace, '子 目录')],
    ]);
    const { output, status } = await inspect();
    expect([status, output.match(/终端会话/g)?.length, /VESK|TERMINAL_SCRIPT/.test(output)]).toEqual([
      'ready',
      1,
      false,
    ]);
    // Someone who followed the events must have the same text as someone who asks for the
    // snapshot.
    expect(events.map((event) => (event.type === 'data' ? event.data : '')).join('')).toBe(output);
  });

  testWithShell("starts a run's command in the project folder, and leaves the user in theirs", async () => {
    const { run, workspace } = openTerminal(shell);
    // The signal is what marks a command as a run's; the plain `run` calls are the user's.
    const runs = (command: string) => run(command, 60_000, new AbortController().signal);
    await run("cd '子 目录'; export CROP=小麦");
    const { stdout, cwd } = await runs('echo "$PWD|$CROP"; cd /');
    // The variable carries over but the user's `cd` doesn't. The run's own `cd /` shows in its
    // result, and the next check finds the user still in the subfolder.
    expect([stdout.trim(), cwd]).toEqual([`${workspace}|小麦`, '/']);
    expect((await run('pwd')).stdout.trim()).toBe(join(workspace, '子 目录'));
    rmSync(workspace, { recursive: true });
    expect(await failureOf(runs('touch x'))).toMatchObject({ nothingDone: true });
  });

  testWithShell('goes on after a time-out, and after a command that ends the shell', async () => {
    const { run, inspect } = openTerminal(shell);
    await run('true');
    const { sessionId } = await inspect();
    // The requested 1 ms is raised to the minimum of 1,000 ms, hence the one second in the
    // message.
    expect(await failureOf(run('echo 开始; sleep 60', 1))).toMatchObject({
      message: '命令运行超过 1 秒，已中断。',
      result: { code: null, stdout: expect.stringContaining('开始') },
    });
    // The shell exits right after 3,000 lines, and none of them may be lost. The terminal turns
    // each `\n` into `\r\n`.
    expect(await failureOf(run(`printf '土%s\\n' {1..3000}; exit 3`))).toMatchObject({
      message: '终端会话已退出（代码 3）。',
      result: { code: 3, stdout: expect.stringMatching(/^(土\d+\r\n){3000}/) },
    });
    expect(await inspect()).toMatchObject({ status: 'exited', output: expect.stringMatching(/退出码 3 ──\n$/) });
    // The next command gets a new shell, while the session keeps its identifier.
    expect([(await run('echo 又好了')).stdout.trim(), (await inspect()).sessionId]).toEqual(['又好了', sessionId]);
  });

  testWithShell("heeds a command's `set -e`, and keeps the user's own history", async () => {
    const { run, home, workspace } = openTerminal(shell);
    const histories = ['.bash_history', '.zsh_history'].map((name) => join(home, name));
    for (const file of histories) writeFileSync(file, 'make\n');
    // The expansion cuts the shell's name after its last dash or slash: `-bash` and `/bin/bash`
    // both give `bash`, so history goes to `~/.bash_history`.
    for (const file of ['.bash_profile', '.zshrc'])
      writeFileSync(join(home, file), 'HISTFILE=~/.${0##*[-/]}_history SAVEHIST=9');
    // `set -e` must hold within the command that sets it and not after: the next one goes on past
    // `false`, while the multi-line one stops there and writes no summary.
    expect((await run('set -e; true')).code).toBe(0);
    expect((await run('false; echo 继续')).stdout.trim()).toBe('继续');
    expect(await failureOf(run('set -e\nfalse\necho 汇总 > summary'))).toMatchObject({ result: { code: 1 } });
    expect(existsSync(join(workspace, 'summary'))).toBe(false);
    // An unclosed bracket must come back as a failure instead of leaving the shell waiting for the
    // rest.
    expect(await run('(')).toMatchObject({ code: expect.toSatisfy((code) => code > 0) });
    // Shells write their history on exit, so this one has to end before the files are compared.
    // Ending the shell rejects the command even with code 0.
    await failureOf(run('exit 0'));
    expect(histories.map((file) => readFileSync(file, 'utf8'))).toEqual(['make\n', 'make\n']);
  });

  testWithShell('starts in no folder that is missing', async () => {
    const { run, workspace } = openTerminal(shell);
    rmSync(workspace, { recursive: true });
    expect(await failureOf(run('ls'))).toMatchObject({
      message: expect.stringContaining(workspace),
      nothingDone: true,
    });
    expect(existsSync(workspace)).toBe(false);
  });

  testWithShell("types no command into the user's program that outlives Ctrl-C", async () => {
    const { manager, run, printed, stubbornPid } = openTerminal(shell);
    const usersCommand = failureOf(run(STUBBORN));
    await stubbornPid();
    // True says that the interrupt was sent; this program ignores it and runs on.
    expect(manager.interrupt(TASK)).toBe(true);

    const stop = new AbortController();
    // Both wait behind the stubborn program. One gives up after its second in the queue, the other
    // when its signal fires, and neither may reach the program as input.
    const [late, stopped] = [run('echo 太迟', 1_000), run('echo 已停止', 60_000, stop.signal)].map(failureOf);
    const patient = run('echo 轮到了');
    stop.abort();
    expect(await stopped).toMatchObject({ name: 'AbortError', nothingDone: true });
    expect(await late).toMatchObject({ message: '终端当前已有命令正在运行。', nothingDone: true });

    manager.write(TASK, '数据\r');
    // The echoed command also contains `收到`, followed by `$line`, which `[^$]` leaves out. Exactly
    // one match means that the program read the user's line and no queued command.
    expect((await printed('收到数据')).match(/收到[^$]/g)).toHaveLength(1);
    manager.write(TASK, 'quit\r');
    // The program ended by its own `quit`, but the command still counts as aborted because it was
    // interrupted before.
    expect(await usersCommand).toMatchObject({ name: 'AbortError' });
    expect((await patient).stdout.trim()).toBe('轮到了');
  });

  testWithShell("ends the agent's program by force after its run has stopped", async () => {
    const { run, stubbornPid } = openTerminal(shell);
    const stop = new AbortController();
    const command = failureOf(run(STUBBORN, 60_000, stop.signal));
    const pid = await stubbornPid();
    stop.abort();
    expect(await command).toMatchObject({ name: 'AbortError' });
    // The rejection alone isn't enough: a program deaf to INT and TERM has to be gone before the
    // shell can serve the next command.
    await ended(pid);
    expect((await run('echo 空闲')).stdout.trim()).toBe('空闲');
  });

  testWithShell('gives commands up while the shell is slow to start, and never runs them later', async () => {
    const { run, home, root, workspace, inspect } = openTerminal(shell);
    const sent = (word: string) =>
      vi.waitFor(async () => expect((await inspect()).activeCommand).toContain(word), PATIENCE);
    // Deaf to Ctrl-C, so what is typed meanwhile stays in the terminal.
    const slowStart = 'stty -isig; touch ~/deaf; until [ -e ~/go ]; do sleep 0.05; done; stty isig';
    for (const file of ['.bash_profile', '.zshrc']) writeFileSync(join(home, file), slowStart);
    const stop = new AbortController();
    const stopped = failureOf(run('echo 停止 >> log', 60_000, stop.signal));
    // The file appears after `stty -isig`, so from here on Ctrl-C has no effect in the terminal.
    await vi.waitFor(() => expect(existsSync(join(home, 'deaf'))).toBe(true), PATIENCE);
    await sent('停止');
    stop.abort();
    expect(await stopped).toMatchObject({ name: 'AbortError', nothingDone: true });
    expect(await failureOf(run('echo 超时 >> log', 1, new AbortController().signal))).toMatchObject({
      message: '命令运行超过 1 秒，已中断。',
      nothingDone: true,
    });
    // Lines typed for the abandoned commands may still wait in the terminal. With the script file
    // empty, they find nothing to run.
    expect(readFileSync(join(root, `${TASK}.active.sh`), 'utf8')).toBe('');

    const patient = run('echo 等到了 >> log');
    await sent('等到了');
    // Lets the startup files finish, so the shell begins to read what was typed meanwhile.
    writeFileSync(join(home, 'go'), '');
    await patient;
    // One more command, so that every line that was still waiting in the terminal has been read.
    await run('true');
    expect(readFileSync(join(workspace, 'log'), 'utf8')).toBe('等到了\n');
  });

  testWithShell('leaves a sourcing line that is echoed while the command runs out of its output', async () => {
    const { manager, run, printed, workspace } = openTerminal(shell);
    // The quotes keep the echoed command from matching `开始`, so the wait below ends only on real
    // output.
    const command = run('echo "开"始; until [ -e go ]; do sleep 0.05; done; echo 结束');
    await printed('开始\r\n');
    manager.write(TASK, `${POSIX_SOURCING_LINE}# 已回显\r`);
    await printed('已回显');
    writeFileSync(join(workspace, 'go'), '');
    // Just the sourcing line is cut out; the comment typed behind it stays, as it is ordinary
    // echo.
    expect((await command).stdout.trim()).toBe('开始\r\n# 已回显\r\n结束');
  });

  testWithShell('takes its program, its queue and its files along when it is removed', async () => {
    const { manager, run, stubbornPid, root, workspace } = openTerminal(shell);
    const commands = [run(STUBBORN), run('echo 排队')].map(failureOf);
    const pid = await stubbornPid();
    // The project folder goes first, to show that removal neither needs it nor creates it again.
    rmSync(workspace, { recursive: true });
    await manager.remove(TASK);
    await Promise.all([...commands, ended(pid)]);
    expect([existsSync(workspace), readdirSync(root), manager.hasActiveCommands()]).toEqual([false, [], false]);
  });
});

test('keeps the end of a long transcript, and the start and the end of a long result', async () => {
  const { run, inspect } = openTerminal();
  const { stdout } = await run(`echo 开头; head -c 2200000 /dev/zero | tr '\\0' x; echo 结尾`);
  const [, omitted] = /^开头\s+x+……\n（中间省略 (\d+) 个字符）\n……x+结尾\s+$/.exec(stdout) ?? [];
  // The whole output is 10 characters of words and line ends plus 2,200,000 of x, 2,200,010 in
  // all. What is left without the notice, plus the number that the notice gives, must add up to
  // that.
  expect(stdout.replace(/……[^x]+……/, '').length + Number(omitted)).toBe('开头\r\n结尾\r\n\r\n'.length + 2_200_000);
  const { output, truncated } = await inspect();
  expect([output.length, truncated, output.slice(-50).includes('结尾')]).toEqual([2_097_152, true, true]);
});

test('git tells Chinese file names as they are, and keeps what the user has set', async () => {
  const settings = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'init.defaultBranch', GIT_CONFIG_VALUE_0: 'field' };
  const { run } = openTerminal(undefined, undefined, temporaryFolder({ '产量.csv': '' }), settings);
  // By default git prints such names as octal escapes. The branch name `field` shows that the
  // user's setting from the environment is still in force.
  expect((await run('git init -q; git status --short --branch')).stdout).toMatch(/yet on field\s+\?\? 产量\.csv/);
});

test('comes back after a quit as a transcript, and goes on in its folder', async () => {
  const first = openTerminal();
  await first.run('cd 子*; echo 昨天');
  await first.manager.dispose();
  // A quit leaves only the saved record; the script file is gone.
  expect(readdirSync(first.root)).toEqual([`${TASK}.json`]);

  const { inspect, run, manager, workspace } = openTerminal('/bin/bash', first.root, first.workspace);
  expect(await inspect()).toMatchObject({ status: 'exited', recovered: true, output: expect.stringContaining('昨天') });
  expect((await run('pwd')).stdout.trim()).toBe(join(workspace, '子 目录'));
  // Sizes are brought into range: 10 by 1,000 becomes 40 columns by 120 rows, and 1,000 by 5 below
  // becomes 320 by 10. `stty size` prints the rows first.
  expect(await manager.restart(TASK, workspace, 10, 1_000)).toMatchObject({ cwd: workspace, cols: 40, rows: 120 });
  manager.resize(TASK, 1_000, 5);
  expect((await run('stty size')).stdout.trim()).toBe('10 320');
});

test('sets a corrupt file aside, starts one shell for simultaneous callers, and refuses bad input', async () => {
  const { manager, inspect, run, root, workspace } = openTerminal(
    '/bin/bash',
    temporaryFolder({ [`${TASK}.json`]: '{' }),
  );
  expect(await inspect()).toMatchObject({ output: '', recovered: false });
  expect(readdirSync(root)).toEqual([expect.stringContaining('.json.invalid-')]);
  // Nothing has started a shell yet, so there is nothing to stop or interrupt, and input is
  // refused.
  expect([await manager.stop(TASK), manager.interrupt(TASK)]).toEqual([false, false]);
  expect(() => manager.write(TASK, 'x')).toThrow('终端会话尚未启动。');
  await expect(run(' ')).rejects.toThrow('命令不能为空。');
  await expect(manager.inspect('../x', workspace)).rejects.toThrow('终端任务标识无效。');

  const [a, b] = await Promise.all([manager.ensure(TASK, workspace), manager.ensure(TASK, workspace)]);
  // The same process and a single session heading show that both callers got one shell.
  expect([a.pid, b.output.match(/终端会话/g)?.length]).toEqual([b.pid, 1]);
});
