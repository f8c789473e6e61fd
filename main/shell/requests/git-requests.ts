/*
 * Handles the Git side of a task: its local or worktree environment, the review of its diffs, and
 * staging, committing and pushing. Each handler checks its input and then hands over to the
 * environment functions or to gitReview. Requests that only read resolve the workspace directly,
 * while file actions, commit and push get it through a guard that must pass first.
 */
import { GIT_REVIEW_SCOPES, MAX_ACTION_FILES } from '../../../contracts/git.ts';
import { isOneOf } from '../../../contracts/values.ts';
import { demand } from '../demand.ts';
import { assertGitMutationSafe, refreshedEnvironment, storeEnvironment } from '../environments/environment-guards.ts';
import {
  configureTaskEnvironment,
  createWorktreeBranch,
  handoffTaskEnvironment,
} from '../environments/environment-changes.ts';
import { startGitReview } from '../environments/git-review-run.ts';
import type { Shell } from '../shell.ts';
import { optionalTaskWorkspace, requireTask, taskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

const MODES = ['local', 'worktree'] as const;

/**
 * The scope is the side that the files leave. Staging takes them from the unstaged files, so the
 * answer lists what is still unstaged.
 */
const FILE_ACTIONS = {
  stage: { refusal: '请选择 1–200 个待暂存文件。', scope: 'unstaged' },
  unstage: { refusal: '请选择 1–200 个待取消暂存文件。', scope: 'staged' },
  discardUnstaged: { refusal: '请选择 1–200 个待丢弃文件。', scope: 'unstaged' },
} as const;

export function gitRequests(shell: Shell) {
  const { store, gitWorktrees, gitReview } = shell;

  // Every handler here that changes files, the index or the remote through gitReview has to take
  // its workspace from this function; using taskWorkspace directly would skip the guard.
  function changeableWorkspace(taskId: string): string {
    return taskWorkspace(store, assertGitMutationSafe(shell, taskId).id);
  }

  /** Answers with what is left in the scope that the files came from. */
  async function actOnFiles(action: keyof typeof FILE_ACTIONS, input: { taskId: string; paths: string[] }) {
    const { refusal, scope } = FILE_ACTIONS[action];
    // A missing or malformed list counts as 0, so it fails the range check below with the same
    // refusal as an empty one.
    const count = Array.isArray(input?.paths) ? input.paths.length : 0;
    demand(input?.taskId && count >= 1 && count <= MAX_ACTION_FILES, refusal);
    const workspace = changeableWorkspace(input.taskId);
    // The keys of FILE_ACTIONS double as method names of gitReview, so renaming one means renaming
    // the other.
    await gitReview[action](workspace, input.paths);
    return gitReview.inspect(workspace, { scope });
  }

  return {
    inspectGitWorkspace(_, taskId) {
      // A task with a recorded source workspace is inspected there, not in its own folder. Without
      // a task id or a source, the optional lookup decides.
      const source = taskId && requireTask(store, taskId).environment.sourceWorkspacePath;
      return gitWorktrees.inspect(source || optionalTaskWorkspace(store, taskId));
    },
    configureTaskEnvironment(_, input) {
      // This also catches absent input: its mode reads as undefined, which is not in MODES, so
      // input.taskId can be read afterwards.
      demand(isOneOf(MODES, input?.mode), '工作环境参数无效。');
      return configureTaskEnvironment(shell, input.taskId, input);
    },
    handoffTaskEnvironment(_, input) {
      demand(input?.taskId && isOneOf(MODES, input.targetMode), 'Handoff 参数无效。');
      return handoffTaskEnvironment(shell, input.taskId, input.targetMode);
    },
    refreshTaskEnvironment: async (_, taskId) =>
      storeEnvironment(shell, taskId, await refreshedEnvironment(shell, taskId)),
    createWorktreeBranch: (_, input) => createWorktreeBranch(shell, input?.taskId, input?.branch),

    inspectGitReview(_, input) {
      demand(input?.taskId, 'Git 审查参数不完整。');
      return gitReview.inspect(taskWorkspace(store, input.taskId), input);
    },
    readGitDiff(_, input) {
      demand(input?.taskId && input.path, 'Git 差异参数不完整。');
      return gitReview.readDiff(taskWorkspace(store, input.taskId), input);
    },
    stageGitFiles: (_, input) => actOnFiles('stage', input),
    unstageGitFiles: (_, input) => actOnFiles('unstage', input),
    discardGitFiles: (_, input) => actOnFiles('discardUnstaged', input),
    commitGitChanges(_, input) {
      // Only the type of the message is checked here; its content is left to gitReview.commit.
      demand(input?.taskId && typeof input.message === 'string', 'Git 提交参数不完整。');
      return gitReview.commit(changeableWorkspace(input.taskId), input.message);
    },
    pushGitBranch(_, input) {
      demand(input?.taskId, 'Git 推送参数不完整。');
      return gitReview.push(changeableWorkspace(input.taskId));
    },
    startGitReview(_, input) {
      demand(input?.taskId && isOneOf(GIT_REVIEW_SCOPES, input.scope), 'Git 审查参数不完整。');
      return startGitReview(shell, input.taskId, input);
    },
  } satisfies SomeRequests;
}
