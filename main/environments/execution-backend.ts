// Decides where an approved command of the agent runs: in the task's terminal, or in a container.

import { nothingDoneError } from '../../contracts/errors.ts';
import type { CommandResult } from '../../contracts/terminal.ts';
import {
  type ExecutionBackend,
  type ExecutionBackendConfig,
  executionBackendConfig,
} from './commands/backend-config.ts';
import { CommandCutShortError, omissionLine } from './commands/command-output.ts';
import { isDockerReady, runInSandbox, type SandboxRequest } from './commands/docker-sandbox.ts';

export { CommandCutShortError, executionBackendConfig, omissionLine };

type Confinement = Required<Pick<CommandResult, 'backend' | 'isolation'>>;

export const LOCAL_CONFINEMENT: Confinement = { backend: 'local-approved', isolation: '当前用户权限；命令已逐次审批' };

export interface ExecutionRequest extends SandboxRequest {
  /** Runs the command in the task's terminal. */
  localApproved: () => Promise<CommandResult>;
}

/**
 * Adds where the command ran to its result, and also to the partial result inside a
 * CommandCutShortError, so that a command that ran out of time still tells its backend. Other
 * errors pass through as they are.
 */
async function confined(confinement: Confinement, running: Promise<CommandResult>): Promise<CommandResult> {
  try {
    return { ...(await running), ...confinement };
  } catch (error) {
    if (error instanceof CommandCutShortError) Object.assign(error.result, confinement);
    throw error;
  }
}

export class ExecutionBackendRouter {
  /**
   * Keeps the promise, not the answer, so that commands that start while the first probe is
   * running share it. A probe that fails gives false and doesn't reject, and that answer is kept
   * too.
   */
  private probe?: Promise<boolean>;

  constructor(private readonly config: ExecutionBackendConfig = executionBackendConfig()) {}

  /** Asks once; the answer holds until the application starts again. */
  probeDocker(): Promise<boolean> {
    this.probe ??= isDockerReady(this.config.dockerImage);
    return this.probe;
  }

  /**
   * Docker is asked only in the modes "auto" and "docker-sandbox". When it isn't ready, "auto"
   * goes to the terminal, but a sandbox asked for by name is refused, because the command would
   * otherwise run with the user's own rights.
   */
  async selectedBackend(): Promise<ExecutionBackend> {
    const { mode, dockerImage } = this.config;
    if (mode === 'local-approved' || mode === 'remote-microvm') return mode;
    if (await this.probeDocker()) return 'docker-sandbox';
    if (mode === 'auto') return 'local-approved';
    throw nothingDoneError(`已要求 Docker 沙箱，但 Docker 服务或镜像 ${dockerImage} 不可用；已拒绝降级到本机执行。`);
  }

  async execute(request: ExecutionRequest): Promise<CommandResult> {
    const { config } = this;
    const backend = await this.selectedBackend();
    // localApproved is called only here, after the choice, so a refused or sandboxed command never
    // reaches the terminal.
    if (backend === 'local-approved') return confined(LOCAL_CONFINEMENT, request.localApproved());
    if (backend === 'remote-microvm') {
      throw nothingDoneError(
        config.remoteEndpoint
          ? '远程 microVM 端点已登记，但当前版本尚未配置工作区传输适配器；已失败关闭。'
          : '远程 microVM 后端未配置 QUILLFEN_REMOTE_EXECUTOR_URL；已失败关闭。',
      );
    }
    // Only the network comes from the settings. The rest describes fixed arguments of
    // dockerSandboxArguments and has to change together with them.
    const isolation = `Docker · network=${config.dockerNetwork} · cap-drop=ALL · read-only root · project-only mount`;
    return confined({ backend, isolation }, runInSandbox(request, config));
  }
}
