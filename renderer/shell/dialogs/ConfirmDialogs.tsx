/*
 * Asks for confirmation before a task is deleted, a project's tasks are archived or a project is
 * removed. Each dialog derives from shell state what the action will affect, including the
 * automations that would stop, and hands the work to a shell operation. Deletion keeps its dialog
 * open and locked while it runs; the two project actions close theirs first and work on in the
 * background.
 */
import { ArchiveIcon, TrashIcon, WarningIcon } from '@phosphor-icons/react';
import type { RecentWorkspace } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { Dialog, inProject, isRunning, Spinner, TextButton } from '../../kit/kit.ts';
import { useShell, useShellList, useShellState } from '../shell-context.ts';
import { idsRemovedWithProject } from '../operations/projects.ts';
import { nameDependentAutomations, selectActiveTasks } from '../state/selectors.ts';
import { useUnsavedWork } from './use-unsaved-work.ts';

/**
 * Draws nothing when the selector names no dependent automation. The since text opens the
 * sentence, so each dialog can say from when they stop.
 */
function StoppedAutomations({ taskIds, since }: { taskIds: string[]; since: string }) {
  const stopped = useShellState((state) => nameDependentAutomations(state, taskIds));
  return stopped && <p>{`${since}，${stopped}将无法运行。`}</p>;
}

export function DeleteTaskDialog({ task }: { task: Task }) {
  const shell = useShell();
  // Held in the shell, not here, and it locks the dialog as well as both buttons. Nothing here
  // closes the dialog after a deletion: TaskDialogs stops drawing it once the task has left the
  // list.
  const deleting = useShellState((state) => state.deleting);
  // Until the lookup has ended the delete button stays disabled, so nobody can confirm before the
  // warning about unsaved work could be shown.
  const { isLookedUp, warning } = useUnsavedWork(task);
  const footer = (
    <>
      <TextButton className="large" disabled={deleting} onClick={shell.closeDialog}>
        取消
      </TextButton>
      <TextButton
        className="large danger"
        disabled={deleting || !isLookedUp}
        aria-busy={deleting || !isLookedUp}
        onClick={() => shell.deleteTask(task.id)}
      >
        {deleting || !isLookedUp ? <Spinner /> : <TrashIcon />}
        {deleting ? '正在删除' : '永久删除'}
      </TextButton>
    </>
  );
  return (
    <Dialog
      role="alertdialog"
      title="永久删除任务？"
      hint="此操作会删除任务中的对话、运行记录和本地成果索引。"
      icon={<WarningIcon className="icon large danger" />}
      footer={footer}
      locked={deleting}
      onClose={shell.closeDialog}
    >
      <strong>{task.title}</strong>
      {isLookedUp || <p className="hint">正在查找只存在于该任务中的内容…</p>}
      {warning && <p className="plain-text">{warning}</p>}
      <StoppedAutomations taskIds={[task.id]} since="删除后" />
      <p>删除后无法恢复。如果只是暂时不用，建议选择“归档”。</p>
    </Dialog>
  );
}

export function ProjectArchiveConfirm({ project }: { project: RecentWorkspace }) {
  const shell = useShell();
  const tasks = useShellState(selectActiveTasks).filter(inProject(project.path));
  // Running tasks are left out of the announced number and of the automations listed as stopping.
  // With five active tasks of which two run, count is 3 and runningCount is 2.
  const idle = tasks.filter((task) => !isRunning(task));
  const count = idle.length;
  const runningCount = tasks.length - count;

  // The dialog closes before the work starts, yet the tasks and counts in this closure stay those
  // of the render in which the button was clicked. One false among the outcomes is enough to hold
  // back the success toast.
  const archive = async () => {
    shell.closeDialog();
    const outcomes = await shell.archiveTasks(tasks);
    // A refusal keeps the last word.
    if (outcomes.includes(false)) return;
    shell.showToast(
      runningCount > 0 ? `已归档 ${count} 个任务；${runningCount} 个运行中任务未归档` : `已归档 ${count} 个任务`,
    );
  };

  const footer = (
    <>
      <TextButton className="large" onClick={shell.closeDialog}>
        取消
      </TextButton>
      <TextButton className="large primary" onClick={archive}>
        确认归档
      </TextButton>
    </>
  );
  return (
    <Dialog
      role="alertdialog"
      title="归档此项目中的聊天？"
      hint="项目文件夹和本地文件不会被删除。"
      icon={<ArchiveIcon className="icon large" />}
      footer={footer}
      onClose={shell.closeDialog}
    >
      <strong>{project.name}</strong>
      <p>将归档 {count} 个任务。运行中的任务会保留，停止后可再次归档。</p>
      <StoppedAutomations taskIds={idle.map(({ id }) => id)} since="任务恢复之前" />
    </Dialog>
  );
}

export function ProjectRemovalConfirm({ project }: { project: RecentWorkspace }) {
  const shell = useShell();
  // This one list gives both the number in the hint and the automations named below, so the two
  // agree. It depends on the other recent projects too, not just on this path.
  const removedIds = useShellList(({ listedTasks, settings }) =>
    idsRemovedWithProject(listedTasks, project.path, settings.recentWorkspaces),
  );
  const remove = () => {
    shell.closeDialog();
    // Not awaited: the dialog is already gone, so the outcome is not handled here.
    void shell.removeProject(project.path);
  };
  const footer = (
    <>
      <TextButton className="large" onClick={shell.closeDialog}>
        取消
      </TextButton>
      <TextButton className="large danger" onClick={remove}>
        <TrashIcon />
        移除项目
      </TextButton>
    </>
  );
  return (
    <Dialog
      role="alertdialog"
      title="移除项目？"
      hint={`将删除该项目的 ${removedIds.length} 个任务记录（对话、计划和撤销记录），无法恢复。本地项目文件不会被删除。`}
      icon={<WarningIcon className="icon large danger" />}
      footer={footer}
      onClose={shell.closeDialog}
    >
      <strong>{project.name}</strong>
      <StoppedAutomations taskIds={removedIds} since="移除后" />
    </Dialog>
  );
}
