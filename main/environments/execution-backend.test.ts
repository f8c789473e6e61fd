/*
 * Checks how the backend settings are read and where a command then runs. A shell script takes the
 * place of docker: it answers the probes and runs the container's command on this machine, so exit
 * codes, output and time limits are real, and its recorded calls show the arguments. The terminal
 * is replaced by a function with a fixed result.
 */
import { expect, test, vi } from 'vitest';
import { fakeProgram } from '../testing/fake-program.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { ExecutionBackendRouter, executionBackendConfig } from './execution-backend.ts';
import { runSingleCommand } from './single-command.ts';

/** Runs the container's command, which is the last argument, on this machine. */
const DOCKER = 'case $1 in run) for last; do :; done; exec sh -c "$last";; *) echo ready;; esac';

/**
 * The text "terminal" in a result shows that the command went to the terminal. The comma and the
 * quotes in the folder's name put the quoting of the mount to the test.
 */
function routerWith(env: NodeJS.ProcessEnv) {
  const router = new ExecutionBackendRouter(executionBackendConfig(env));
  const localApproved = async () => ({ code: 0, stdout: 'terminal', stderr: '' });
  return (command: string, timeoutMs = 20_000, signal?: AbortSignal) =>
    router.execute({ workspacePath: '/data/a,readonly="x"', command, timeoutMs, signal, localApproved });
}

// The mode is trimmed but must match in case, and the network isn't even trimmed, so " bridge"
// stays "none". For the CPUs ".5" lacks the digit before the point and gives way to "2".
test.each([
  [{ QUILLFEN_EXECUTION_BACKEND: ' docker-sandbox ' }, { mode: 'docker-sandbox' }],
  [
    { QUILLFEN_EXECUTION_BACKEND: 'Docker-Sandbox', QUILLFEN_DOCKER_NETWORK: ' bridge' },
    { mode: 'auto', dockerNetwork: 'none' },
  ],
  [
    { QUILLFEN_DOCKER_MEMORY: '4G', QUILLFEN_DOCKER_CPUS: '1.5' },
    { dockerMemory: '4G', dockerCpus: '1.5' },
  ],
  [
    { QUILLFEN_DOCKER_MEMORY: '4gb', QUILLFEN_DOCKER_CPUS: '.5' },
    { dockerMemory: '2g', dockerCpus: '2' },
  ],
])('reads %j', (env, config) => {
  expect(executionBackendConfig(env)).toMatchObject(config);
});

test('without the image, only the automatic mode falls back to the terminal', async () => {
  // Answers the version probe, but prints nothing and fails when asked for the image.
  const docker = fakeProgram('docker', '[ $1 = version ] && echo 27');
  const run = routerWith({});
  expect(await Promise.all([run('a'), run('b')])).toMatchObject([
    { backend: 'local-approved' },
    { stdout: 'terminal' },
  ]);
  // Two commands at once share one probe: one call for the version and one for the image, not
  // four.
  expect(docker.calls()).toHaveLength(2);
  for (const [mode, refusal] of [
    ['docker-sandbox', '已拒绝降级到本机执行。'],
    ['remote-microvm', '未配置 QUILLFEN_REMOTE_EXECUTOR_URL'],
  ] as const) {
    const refused = routerWith({ QUILLFEN_EXECUTION_BACKEND: mode })('a');
    await expect(refused).rejects.toMatchObject({ message: expect.stringContaining(refusal), nothingDone: true });
  }
});

test('a container is locked down, and any exit code is its result', async () => {
  const docker = fakeProgram('docker', DOCKER);
  // Three million bytes are 750,000 lines of two characters, 1,500,000 in all, so the middle must
  // be left out. A character of three bytes split between chunks would show as U+FFFD if decoded
  // piece by piece.
  const command = 'yes 土 | head -c 3000000; echo 出错 >&2; exit 3';
  const result = await routerWith({ QUILLFEN_DOCKER_IMAGE: 'soil' })(command);
  expect(result).toMatchObject({ code: 3, stderr: '出错\n', backend: 'docker-sandbox' });
  expect([result.stdout.length <= 1_048_576, result.stdout.includes('\ufffd')]).toEqual([true, false]);
  const user = process.platform === 'linux' ? ` --user ${process.getuid?.()}:${process.getgid?.()}` : '';
  // The first two calls are the probes. The name ends in 12 characters of a UUID: eight digits, a
  // hyphen and three more.
  expect(docker.calls()[2]?.replace(/quillfen-\d+-[0-9a-f]{8}-[0-9a-f]{3}/, 'NAME')).toBe(
    `run --rm --name NAME --network none --cpus 2 --memory 2g --pids-limit 256 --cap-drop ALL --security-opt no-new-privileges:true${user} --read-only --tmpfs /tmp:rw,noexec,nosuid,size=512m --mount type=bind,"source=/data/a,readonly=""x""",target=/workspace --workdir /workspace soil /bin/sh -lc ${command}`,
  );
});

test('a container that outlasts its time is removed by force', async () => {
  const docker = fakeProgram('docker', DOCKER);
  const run = routerWith({});
  await expect(run('sleep 60', 1_000)).rejects.toMatchObject({
    message: '隔离命令运行超过 1 秒，已终止。',
    result: { code: null, backend: 'docker-sandbox' },
  });
  // The removal isn't awaited by the failed call, so the test has to wait for it.
  await vi.waitFor(() => expect(docker.calls().at(-1)).toMatch(/^rm -f quillfen-/), { timeout: 20_000 });
  // A signal that has already fired stops the call before docker is started.
  await expect(run('never', 1_000, AbortSignal.abort())).rejects.toMatchObject({ name: 'AbortError' });
  expect(docker.calls().join()).not.toContain('never');
});

test('the system shell runs a command in the given folder', async () => {
  const result = await runSingleCommand(temporaryFolder({ '产量.csv': '5.2' }), 'cat 产量.csv; exit 4');
  expect(result).toMatchObject({ code: 4, stdout: expect.stringContaining('5.2') });
});
