// A throw-away, locked-down container that sees only the project folder.

import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import type { CommandResult } from '../../../contracts/terminal.ts';
import type { ExecutionBackendConfig } from './backend-config.ts';
import { runProcess } from './run-process.ts';

const PROBE_TIMEOUT_MS = 4_000;
const REMOVAL_TIMEOUT_MS = 5_000;

export interface SandboxRequest {
  workspacePath: string;
  command: string;
  timeoutMs: number;
  signal?: AbortSignal;
}

async function dockerAnswers(args: string[]): Promise<boolean> {
  const answer = await runProcess('docker', args, PROBE_TIMEOUT_MS).catch(() => undefined);
  return answer?.code === 0 && answer.stdout.trim() !== '';
}

/** The server answers and has the image, which is never pulled. */
export async function isDockerReady(image: string): Promise<boolean> {
  return (
    (await dockerAnswers(['version', '--format', '{{.Server.Version}}'])) &&
    dockerAnswers(['image', 'inspect', image, '--format', '{{.Id}}'])
  );
}

export function dockerSandboxArguments(
  workspacePath: string,
  command: string,
  containerName: string,
  config: ExecutionBackendConfig,
): string[] {
  // Docker reads the mount as a line of CSV: unquoted, a comma in the path would begin another option.
  const source = `"source=${resolve(workspacePath).replaceAll('"', '""')}"`;
  // Without capabilities even root can't write to the user's files.
  const user = process.platform === 'linux' ? ['--user', `${process.getuid?.()}:${process.getgid?.()}`] : [];
  return [
    ['run', '--rm'],
    ['--name', containerName],
    ['--network', config.dockerNetwork],
    ['--cpus', config.dockerCpus],
    ['--memory', config.dockerMemory],
    ['--pids-limit', '256'],
    ['--cap-drop', 'ALL'],
    ['--security-opt', 'no-new-privileges:true'],
    user,
    ['--read-only'],
    ['--tmpfs', '/tmp:rw,noexec,nosuid,size=512m'],
    ['--mount', `type=bind,${source},target=/workspace`],
    ['--workdir', '/workspace'],
    [config.dockerImage, '/bin/sh', '-lc', command],
  ].flat();
}

export async function runInSandbox(request: SandboxRequest, config: ExecutionBackendConfig): Promise<CommandResult> {
  const { workspacePath, command, timeoutMs, signal } = request;
  const name = `quillfen-${process.pid}-${randomUUID().slice(0, 12)}`;
  try {
    return await runProcess('docker', dockerSandboxArguments(workspacePath, command, name, config), timeoutMs, {
      signal,
    });
  } catch (error) {
    // Killing the client doesn't stop the container. There may be none to remove, so the outcome says nothing.
    runProcess('docker', ['rm', '-f', name], REMOVAL_TIMEOUT_MS).catch(() => undefined);
    throw error;
  }
}
