/*
 * Lets the user see and change where a task works: locally or in a Git worktree. Opening the menu
 * has the repository inspected, and what is found and chosen gathers in one draft, which is reset
 * when another task is shown. `chooseMode` either configures a fresh task at once or leads to the
 * menu, where a started task moves only after `confirmHandoff`. The changed tasks that requests
 * answer with go to `onTask`.
 */
import { useEffect, useState } from 'react';
import type { GitWorkspaceInfo } from '../../../contracts/environments.ts';
import type { EnvironmentMode, Task } from '../../../contracts/task.ts';
import { failureText, isRunning, useRequests, useStableCallback } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';

export const environmentModeNames: Record<EnvironmentMode, string> = { local: 'Local', worktree: 'Worktree' };

const chosenNotices: Record<EnvironmentMode, string> = {
  local: '任务已使用 Local 工作环境',
  worktree: '独立 Worktree 已就绪，文件、终端与智能体已切换',
};
const handoffNotices: Record<EnvironmentMode, string> = {
  local: 'Handoff 完成：任务与代码已移到 Local',
  worktree: 'Handoff 完成：任务已返回关联 Worktree',
};

/** What the user has looked up and chosen in the menu; it lasts as long as the task is shown. */
interface EnvironmentDraft {
  taskId: string;
  facts?: GitWorkspaceInfo;
  isLoading?: boolean;
  startBranch?: string;
  leavesLocalChanges?: boolean;
  newBranch?: string;
  handoffTarget?: EnvironmentMode;
}

export function environmentName({ environment: { mode, branch } }: Task): string {
  // A worktree goes by its branch, if it has one; a local task is called Local whatever its
  // branch.
  return (mode === 'worktree' && branch) || environmentModeNames[mode];
}

/** Only a fresh task can choose its environment; a started one moves by hand-off. */
function isFreshTask(task: Task): boolean {
  return (
    !isRunning(task) && [task.messages, task.activities, task.artifacts, task.changes].every((list) => !list.length)
  );
}

export type TaskEnvironmentControl = ReturnType<typeof useTaskEnvironment>;

export function useTaskEnvironment(scope: ComposerScope) {
  const { task, requests, onTask, onToast } = scope;
  const taskId = task.id;
  const { isBusy, send } = useRequests(onToast, taskId);
  const [draft, setDraft] = useState<EnvironmentDraft>({ taskId });
  if (draft.taskId !== taskId) {
    setDraft({ taskId });
    scope.closeLayer('environment');
  }
  // An answer that arrives after a change of task is dropped here, since `taskId` is that of the
  // render that asked.
  const change = (fields: Partial<EnvironmentDraft>) =>
    setDraft((current) => (current.taskId === taskId ? { ...current, ...fields } : current));

  const { facts } = draft;
  const isFresh = isFreshTask(task);
  const hasRepository = Boolean(facts?.gitAvailable && facts.isRepository);
  // The user's choice wins, then the current branch, then the first one listed; `HEAD` serves
  // until the facts are in or when they name no branch.
  const startBranch = draft.startBranch ?? facts?.branch ?? facts?.branches[0]?.name ?? 'HEAD';

  const inspectGitInfo = () => {
    change({ isLoading: true });
    void requests
      .inspectGitWorkspace(taskId)
      .then(
        (found) => change({ facts: found }),
        (error: unknown) => onToast(failureText(error, 'Git 工作区检查失败'), 'failure'),
      )
      .finally(() => change({ isLoading: false }));
  };
  const inspectWhenUnknown = useStableCallback(() => {
    if (!facts && !draft.isLoading) inspectGitInfo();
  });
  const isMenuOpen = scope.layer === 'environment';
  useEffect(() => {
    if (isMenuOpen) inspectWhenUnknown();
  }, [isMenuOpen, inspectWhenUnknown]);

  const configureEnvironment = (mode: EnvironmentMode) =>
    send('切换任务环境失败', async () => {
      // Local changes go along only if the inspection found some and the user has not chosen to
      // leave them.
      const choice =
        mode === 'worktree'
          ? { baseRef: startBranch, includeLocalChanges: Boolean(facts?.dirty) && !draft.leavesLocalChanges }
          : { includeLocalChanges: false };
      onTask(await requests.configureTaskEnvironment({ taskId, mode, ...choice }));
      scope.closeLayer('environment');
      onToast(chosenNotices[mode]);
    });

  /** Whatever needs more from the user, a start branch or a confirmation, is asked for in the menu. */
  const chooseMode = (mode: EnvironmentMode) => {
    // Local needs nothing more, but a worktree needs a known repository. A fresh task that asks
    // for one before the inspection is done gets the menu, whose opening starts it.
    if (isFresh && (mode === 'local' || hasRepository)) return configureEnvironment(mode);
    if (!isFresh && mode !== task.environment.mode) change({ handoffTarget: mode });
    scope.openLayer('environment');
  };

  const confirmHandoff = (targetMode: EnvironmentMode) =>
    send('Handoff 失败', async () => {
      onTask(await requests.handoffTaskEnvironment({ taskId, targetMode }));
      onToast(handoffNotices[targetMode]);
      // The facts describe the workspace that was left, so they are dropped and the next opening
      // of the menu inspects anew.
      change({ handoffTarget: undefined, facts: undefined });
      scope.closeLayer('environment');
    });

  const createBranch = () => {
    const branch = draft.newBranch?.trim();
    if (!branch) return;
    send('创建分支失败', async () => {
      onTask(await requests.createWorktreeBranch({ taskId, branch }));
      // Reached only on success, so a refused name stays in the draft.
      change({ newBranch: '' });
      onToast('已在当前 Worktree 创建并切换到新分支');
    });
  };

  // A success may also carry a text: whatever non-empty value the promise yields is shown as a
  // problem, like the text made from an error.
  const openWorkspace = () =>
    void requests
      .openTaskWorkspace(taskId)
      .catch((error: unknown) => failureText(error, '打开任务工作区失败'))
      .then((problem) => problem && onToast(problem, 'failure'));

  return {
    ...draft,
    startBranch,
    isBusy,
    isFresh,
    hasRepository,
    change,
    inspectGitInfo,
    chooseMode,
    confirmHandoff,
    createBranch,
    openWorkspace,
  };
}
