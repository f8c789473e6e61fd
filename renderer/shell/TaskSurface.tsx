// Hands the selected task and the shell's operations to the components of the task's page.

import { ArchiveIcon } from '@phosphor-icons/react';
import type { AttachmentRecord } from '../../contracts/task.ts';
import { ProjectRequiredState, TextButton } from '../kit/kit.ts';
import { Composer } from '../task/Composer.tsx';
import { ConversationView } from '../task/ConversationView.tsx';
import { OutputSourcePanel } from '../task/OutputSourcePanel.tsx';
import { TaskFindBar } from '../task/TaskFindBar.tsx';
import { TaskHeader } from '../task/TaskHeader.tsx';
import { Surface, SurfaceBoundary } from './Surface.tsx';
import { useShell, useShellList, useShellState } from './shell-context.ts';
import {
  nameDependentAutomations,
  selectActiveProvider,
  selectListedTask,
  selectOutputPresentation,
  selectRightPaneView,
  selectSelectedTask,
  selectShownTaskId,
  selectSubTasks,
} from './state/selectors.ts';

/**
 * One shared array for tasks without an entry. Writing `?? []` in the selector would make a new
 * reference on each run, which a comparison by identity takes for a change.
 */
const noAttachments: AttachmentRecord[] = [];

/**
 * Has no closed form, since `open` is fixed: whoever mounts it decides whether it shows. `Header`
 * mounts it as a popover, and the window frame mounts it docked.
 */
export function OutputPanel({ presentation }: { presentation: 'popover' | 'docked' }) {
  const shell = useShell();
  return (
    <OutputSourcePanel
      task={useShellState(selectListedTask)}
      presentation={presentation}
      open
      onTool={shell.openTool}
    />
  );
}

/**
 * Binds the header's commands to the listed task. Archiving is a toggle here, because the header
 * is also drawn for archived tasks; deleting and moving only open a dialog.
 */
function Header() {
  const shell = useShell();
  const task = useShellState(selectListedTask);
  const outputPanelOpen = useShellState((state) => state.outputPanelOpen);
  // The header receives the panel itself only in popover form. When docked, `outputPanelOpen` is
  // still passed on, but the panel is drawn outside this page, so it does not appear twice.
  const asPopover = useShellState(selectOutputPresentation) === 'popover';
  const rightPaneShown = useShellState(selectRightPaneView) !== undefined;
  return (
    <TaskHeader
      task={task}
      outputPanelOpen={outputPanelOpen}
      outputPanel={outputPanelOpen && asPopover ? <OutputPanel presentation="popover" /> : undefined}
      inspectorOpen={rightPaneShown}
      panelOpen={useShellState((state) => state.bottomTool !== undefined)}
      showViewControls
      viewControlsOutputOnly={rightPaneShown}
      shareBusy={useShellState((state) => state.sharingTaskId === task.id)}
      onShare={() => shell.shareTask(task.id)}
      onOutputPanel={shell.toggleOutputPanel}
      onInspector={shell.toggleRightPane}
      onPanel={shell.toggleBottomPanel}
      onGoal={shell.openGoal}
      onRename={(title) => shell.renameTask(task.id, title)}
      onPin={() => shell.togglePin(task)}
      onFork={() => shell.forkTask(task)}
      onArchive={() => shell.setTaskArchived(task.id, !task.archivedAt)}
      onDelete={() => shell.openDialog({ kind: 'delete-task', taskId: task.id })}
      onMoveProject={() => shell.openDialog({ kind: 'move-task', taskId: task.id })}
      onSideChat={() => shell.openSideChat()}
      onToast={shell.showToast}
    />
  );
}

/**
 * `findRequests` is both a switch and a signal. Above zero the bar is mounted; going from 1 to 2
 * keeps the same bar and hands it a new number, by which it can notice that find was asked for
 * again.
 */
function FindBar() {
  const shell = useShell();
  const task = useShellState(selectListedTask);
  const requests = useShellState((state) => state.findRequests);
  // Comparing matters: `requests && …` would make React print a 0 while the bar is closed.
  return requests > 0 && <TaskFindBar task={task} requests={requests} onClose={shell.closeFind} />;
}

/**
 * This part reads `selectSelectedTask`, whereas the header, the find bar and the prompt read
 * `selectListedTask`. `onOpenApprovals` falls back to the shown task when it is called without a
 * sub-task.
 */
function Conversation() {
  const shell = useShell();
  const task = useShellState(selectSelectedTask);
  return (
    <ConversationView
      task={task}
      localIdentity={useShellState((state) => state.vault.identity)}
      collaborationTasks={useShellList(selectSubTasks)}
      onStopCollaboration={shell.stopSubTask}
      onRetryCollaboration={shell.retrySubTask}
      onForkFromMessage={(messageId) => shell.forkTask(task, messageId)}
      onOpenArtifact={(path) => shell.openDeliverable(path, task.id)}
      onRevealArtifact={(path) => shell.revealDeliverable(path, task.id)}
      onOpenTurnArtifacts={() => shell.openTool('preview')}
      onOpenTurnChanges={shell.openRecordedChanges}
      onRetryCurrentInfo={() => shell.continueSearch(task)}
      onOpenApprovals={(subTask = task) => shell.reopenApprovals(subTask.id)}
      onApprovalResolved={shell.applyTaskUpdate}
      onReuseAttachment={(attachment) => shell.reuseAttachment(task.id, attachment)}
      onToast={shell.showToast}
    />
  );
}

/**
 * Mounted only while the task is not archived, so its archive command can pass a fixed `true`
 * where the header has to toggle. The draft is read with `store.get()` and not through a hook: a
 * change of the draft alone does not render the prompt again, and the composer gets the value that
 * is current at the next render.
 */
function Prompt() {
  const shell = useShell();
  const task = useShellState(selectListedTask);
  return (
    <Composer
      task={task}
      creating={useShellState((state) => state.creatingTaskIds.includes(task.id))}
      initialPrompt={useShellState((state) => state.initialPrompts[task.id])}
      settings={useShellState((state) => state.settings)}
      activeProvider={useShellState(selectActiveProvider)}
      attachments={useShellState((state) => state.nextTurnAttachments[task.id] ?? noAttachments)}
      onTakeInitialPrompt={(typed) => shell.takeInitialPrompt(task.id, typed)}
      onReturnPrompt={shell.returnPrompt}
      onAttachments={shell.changeAttachments}
      onTask={shell.applyTaskUpdate}
      onChangeTask={(taskId, change) => shell.keepRead(taskId, () => shell.changeTask(taskId, change))}
      draft={shell.store.get().promptDraft}
      onDraft={shell.notePromptDraft}
      onToast={shell.showToast}
      onSkills={() => shell.openCustomize('skills')}
      onFiles={() => shell.openTool('files')}
      onReview={(instructions) => shell.startGitReview(task.id, instructions)}
      onGoal={shell.openGoal}
      onSettings={shell.openSettings}
      onQuickChat={shell.openSideChat}
      onFork={() => shell.forkTask(task)}
      onRename={() => shell.openDialog({ kind: 'rename-task', taskId: task.id })}
      onArchive={() => shell.setTaskArchived(task.id, true)}
      onNewTask={() => shell.newTaskCommand()}
      onTerminal={() => shell.openTool('terminal')}
      onChanges={() => shell.openTool('changes')}
      onResearch={() => shell.openResearch()}
      onAutomations={() => shell.openAutomations()}
      onUpdateSettings={shell.replaceSettings}
    />
  );
}

/**
 * Stands where the prompt would be, so an archived task can be read but takes no input until it is
 * restored.
 */
function ArchivedNotice({ taskId }: { taskId: string }) {
  const shell = useShell();
  // The selector takes a list of task ids, hence the array of one. Its result is put straight into
  // the sentence below, which is left out when the result is falsy.
  const stopped = useShellState((state) => nameDependentAutomations(state, [taskId]));
  return (
    <div className="archived-notice">
      <ArchiveIcon />
      <p className="spring">
        <strong>此任务已归档</strong>恢复后才能继续运行和编辑。
        {stopped && `${stopped}在此之前无法运行。`}
      </p>
      <TextButton onClick={() => shell.setTaskArchived(taskId, false)}>恢复任务</TextButton>
    </div>
  );
}

/**
 * Chooses between a page, the request for a project and the task itself. The hooks come before the
 * early returns because React needs the same hooks in the same order on each render.
 */
function TaskPage() {
  const shell = useShell();
  const page = useShellState((state) => state.page);
  const taskId = useShellState(selectShownTaskId);
  // Runs even when there is no task id, so `selectListedTask` has to return an object in that case
  // too, or reading `archivedAt` would throw. Reducing to a boolean inside the selector keeps
  // other changes of the task from mattering here.
  const archived = useShellState((state) => Boolean(selectListedTask(state).archivedAt));

  // Comes before the check for a task, so these pages open without one. `goal` is the exception:
  // it is drawn under the task's header and therefore needs a task id.
  if (page && page !== 'goal') return <Surface id={page} onClose={() => shell.closePage()} />;
  if (!taskId) return <ProjectRequiredState onOpenProject={shell.openProjectAndStartTask} />;
  // With the task id as subject, a failure in one task is forgotten once another is shown. The
  // goal surface is keyed by the task and starts afresh on a switch. The find bar, conversation
  // and prompt have no key, so they can stay mounted and must cope with a new `task` prop.
  return (
    <SurfaceBoundary subject={taskId}>
      <Header />
      {page === 'goal' ? (
        <Surface key={taskId} id="goal" onClose={() => shell.closePage()} />
      ) : (
        <>
          <FindBar />
          <Conversation />
          {archived ? <ArchivedNotice taskId={taskId} /> : <Prompt />}
        </>
      )}
    </SurfaceBoundary>
  );
}

export function TaskSurface() {
  return (
    <main className="task">
      <TaskPage />
    </main>
  );
}
