/*
 * Handles a task's life from creation to deletion, along with its search, export, preferences and
 * diagnostics, and gives a page its first state. Most handlers check their input and pass it to
 * the store. Deleting and archiving work on a task together with its subtasks, so both first make
 * sure that the whole tree is idle. Export builds a single HTML file and writes it where the user
 * chooses.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { INTERACTION_MODES, isTaskBusy, type Task } from '../../../contracts/task.ts';
import { asText, isOneOf, trimmedText } from '../../../contracts/values.ts';
import { appVersion } from '../../base/app-version.ts';
import type { AppWindow } from '../../desktop/desktop.ts';
import { MAX_TITLE_LENGTH } from '../../store/store.ts';
import { closePagesOfDeletedTasks } from '../browser/connect-browser.ts';
import { demand } from '../demand.ts';
import { worktreeTask } from '../environments/environment-changes.ts';
import { archiveTaskTree, deleteTaskTree } from '../environments/task-release.ts';
import type { Shell } from '../shell.ts';
import { requireTask, taskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

/**
 * One busy subtask is enough to refuse, even when the task itself is idle. Callers must run this
 * before they change the tree.
 */
function idleTaskTree({ store, runs }: Shell, taskId: string): readonly Task[] {
  const tree = store.liveTaskTree(taskId);
  demand(!tree.some((task) => isTaskBusy(task, runs.runningTasks)), '任务或协作子任务正在后台运行，请先停止当前执行。');
  return tree;
}

async function exportTaskHtml({ store, dialogs, options }: Shell, taskId: string) {
  demand(trimmedText(taskId), '请选择要分享的任务。');
  const task = store.getTask(taskId);
  demand(task, '任务不存在或已被删除。');
  // Loaded on demand, so the report code costs nothing until a task is first exported.
  const { buildTaskHtmlReport, taskHtmlReportFileName } = await import('../../workspace/task-html-report.ts');
  const path = await dialogs.chooseSaveFile({
    title: '分享任务为单文件 HTML',
    defaultPath: join(options.folders.documents, taskHtmlReportFileName(task.title)),
    filter: { name: '单文件 HTML 报告', extensions: ['html'] },
  });
  // The user cancelled the dialog; nothing has been built or written yet.
  if (!path) return undefined;
  const html = buildTaskHtmlReport(task, { appVersion });
  await writeFile(path, html);
  // Counts the UTF-8 bytes that writeFile writes, not characters: 中 has length 1 but takes 3
  // bytes.
  return { path, bytes: Buffer.byteLength(html) };
}

/** What the start had to settle is told once, as soon as a page can show it. */
function reportSettledHandoffs({ handoffReports }: Shell, page: AppWindow): void {
  // splice(0) takes all reports and empties the shared list in one step, so a page that loads
  // later doesn't show them again. With no reports the joined text is empty and nothing is sent.
  const message = handoffReports.splice(0).join('\n\n');
  if (message) page.send('errorBox', { title: 'Handoff', message });
}

export function taskRequests(shell: Shell) {
  const { store, runJournal, options } = shell;
  return {
    async bootstrap(page) {
      const vault = await shell.localVault.state();
      reportSettledHandoffs(shell, page);
      // The tasks are read after the wait, so that no event can overtake them.
      return store.bootstrapText(vault);
    },
    // A title that isn't a string becomes undefined, and a long one is cut to the limit instead of
    // being refused.
    createTask: (_, title) =>
      store.createTask(typeof title === 'string' ? title.slice(0, MAX_TITLE_LENGTH) : undefined),
    exportTaskHtml: (_, taskId) => exportTaskHtml(shell, taskId),
    renameTask: (_, taskId, title) => store.renameTask(taskId, title),
    setTaskPinned: (_, taskId, pinned) => store.setTaskPinned(taskId, Boolean(pinned)),
    forkTask: (_, taskId, messageId) => store.forkTask(taskId, messageId),
    openTaskWorkspace: (_, taskId) => options.system.openExternal(taskWorkspace(store, taskId)),

    async searchTasks(_, query, limit) {
      // The search itself runs on what this step prepares, so it must be awaited first.
      await store.prepareTaskSearch();
      return store.searchTasks(asText(query), limit);
    },
    inspectUnsavedWork: (_, taskId) => shell.gitWorktrees.inspectUnsavedWork(worktreeTask(shell, taskId)),
    async deleteTask(_, taskId) {
      // The order matters: the idle check comes before anything is deleted, and the pages are
      // closed last because that step goes by which tasks are already gone.
      idleTaskTree(shell, taskId);
      await deleteTaskTree(shell, taskId);
      await closePagesOfDeletedTasks(shell);
    },
    async setTaskArchived(_, taskId, archived) {
      idleTaskTree(shell, taskId);
      return archiveTaskTree(shell, taskId, Boolean(archived));
    },
    setTaskProfessionalProfile(_, input) {
      demand(input?.taskId && typeof input.professionalProfile === 'string', '专业模式参数不完整。');
      return store.setTaskProfessionalProfile(input.taskId, input.professionalProfile);
    },
    updateTaskControl(_, input) {
      demand(input?.taskId, '任务目标与计划参数不完整。');
      // A collaboration task can't have its own goal and plan changed here; that is done in the
      // main task.
      demand(!requireTask(store, input.taskId).collaboration, '请在主任务中管理持久目标与计划。');
      // Only goal and plan are passed on, so other fields in the input can't reach the store.
      return store.updateTaskControl(input.taskId, { goal: input.goal, plan: input.plan });
    },
    updateTaskPreferences(_, input) {
      demand(input?.taskId, '任务推理设置参数不完整。');
      return store.updateTaskAgentPreferences(input.taskId, input.preferences ?? {});
    },
    setTaskInteractionMode(_, input) {
      demand(input?.taskId && isOneOf(INTERACTION_MODES, input.mode), '执行/计划模式参数无效。');
      return store.setTaskInteractionMode(input.taskId, input.mode);
    },
    // requireTask comes first, so diagnostics are read only for a task that the store knows.
    getRunDiagnostics: (_, input) => runJournal.diagnostics(requireTask(store, input?.taskId).id, input.runId),
  } satisfies SomeRequests;
}
