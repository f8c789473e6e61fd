/*
 * Creates tasks so that they show before they are stored. `startNewTask` puts a draft in front of
 * the list and selects it, `storeTask` has it stored, and `confirmTask` then swaps the draft for
 * the stored record. If storing fails, the draft and its waiting prompt are taken away again. The
 * other entry points differ only in how they find the project, which may mean asking the user for
 * a folder first.
 */
import type { PublicSettings } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { trimmedText } from '../../../contracts/values.ts';
import { baseName, createTaskRecord, isSameProjectPath } from '../../kit/kit.ts';
import { demoRequests } from '../demo/demo-requests.ts';
import { selectShownProject } from '../state/selectors.ts';
import type { ShellState } from '../state/shell-state.ts';
import type { StateChange } from '../state/shell-store.ts';
import type { Basics } from './basics.ts';
import { without, withTasks } from './records.ts';
import { taskInFront } from './navigation.ts';

const MAX_PROMPT_LENGTH = 20_000;
const TITLE_LENGTH = 48;

/** Everything that the page holds under the optimistic record's id passes to the stored task. */
function confirmTask(state: ShellState, draftId: string, task: Task): StateChange {
  // A map without an entry for the draft is returned as it is. Otherwise the value moves to the
  // new id and the old key goes.
  const rekey = <Value>(map: Record<string, Value>) => {
    const value = map[draftId];
    return value === undefined ? map : { ...without(map, [draftId]), [task.id]: value };
  };
  const confirmedId = (id: string) => (id === draftId ? task.id : id);
  // The stored task takes the draft's place, and a copy that is already in the list is dropped, so
  // the id stands there once: [draft, x, stored] becomes [stored, x].
  return {
    ...withTasks(state.tasks.flatMap((other) => (other.id === draftId ? task : other.id === task.id ? [] : other))),
    selectedId: confirmedId(state.selectedId),
    history: { ...state.history, ids: state.history.ids.map(confirmedId) },
    initialPrompts: rekey(state.initialPrompts),
    nextTurnAttachments: rekey(state.nextTurnAttachments),
    workspaceTabs: rekey(state.workspaceTabs),
  };
}

export function taskCreationOperations(shell: Basics) {
  const { get, set } = shell.store;

  // Rejects when the request fails, so a caller has to wrap it in `attempt`, as `storeTask` does.
  const activateProject = async (path: string) =>
    shell.replaceSettings(await (window.quillfen ?? demoRequests(get())).activateWorkspacePath(path));

  async function storeTask(draft: Task, title?: string, projectPath?: string): Promise<Task | undefined> {
    const bridge = window.quillfen;
    set(({ creatingTaskIds }) => ({ creatingTaskIds: [...creatingTaskIds, draft.id] }));
    // Declared outside because `attempt` answers only true or false. It stays undefined when a
    // request fails, which selects the branch that removes the draft.
    let stored: Task | undefined;
    await shell.attempt(projectPath ? '无法在该项目中新建任务' : '新建任务失败', async () => {
      // A task is stored in the current project, which another window may have changed.
      if (projectPath) await activateProject(projectPath);
      // Without the desktop the draft itself is the final record, and confirming it changes no id.
      stored = bridge ? await bridge.createTask(title) : draft;
    });
    // Works on the state after the requests, so tasks that changed meanwhile are kept. The draft's
    // id leaves `creatingTaskIds` whether storing worked or not.
    set((state) => ({
      ...(stored
        ? confirmTask(state, draft.id, stored)
        : {
            ...withTasks(state.tasks.filter(({ id }) => id !== draft.id)),
            initialPrompts: without(state.initialPrompts, [draft.id]),
          }),
      creatingTaskIds: state.creatingTaskIds.filter((id) => id !== draft.id),
    }));
    return stored;
  }

  /** The task shows at once; the prompt waits in its composer. Without a project it goes to the current one. */
  function startNewTask(prompt?: string, projectPath?: string): Promise<Task | undefined> {
    const text = trimmedText(prompt, MAX_PROMPT_LENGTH);
    // Runs of white space, line breaks included, become one space before the cut, so 'a\n\nb'
    // gives 'a b'. An empty text gives undefined rather than an empty title.
    const title = text.replace(/\s+/g, ' ').slice(0, TITLE_LENGTH) || undefined;
    const draft = createTaskRecord(title, projectPath ?? get().settings.workspacePath);
    // Seeded before the draft is selected, so the prompt is already waiting when the task shows.
    if (text) shell.seedPrompt(draft.id, text);
    set(({ tasks }) => ({
      ...withTasks([draft, ...tasks]),
      selectedId: draft.id,
      toolView: undefined,
      ...taskInFront,
    }));
    return storeTask(draft, title, projectPath);
  }

  /** Gives nothing when the user cancels or the folder cannot be opened. */
  async function openProjectFolder(): Promise<PublicSettings | undefined> {
    const bridge = window.quillfen;
    if (!bridge) {
      shell.openTool('files');
      shell.showToast('桌面版可选择真实项目文件夹');
      return undefined;
    }
    let settings: PublicSettings | undefined;
    await shell.attempt('打开工作区失败', async () => {
      settings = await bridge.chooseWorkspace();
      // Cancelling is no failure: the work ends here without a toast, and the caller gets
      // undefined.
      if (!settings) return;
      shell.replaceSettings(settings);
      shell.showToast(`已打开工作区：${baseName(settings.workspacePath)}`);
    });
    return settings;
  }

  /** The new task joins the one on screen in its project. */
  async function newTaskCommand(prompt?: string): Promise<void> {
    const { workspacePath, recentWorkspaces } = get().settings;
    // The project on screen comes first, then the listed entry of the current workspace. The
    // folder chooser opens only when neither exists.
    const project =
      selectShownProject(get()) ?? recentWorkspaces.find(({ path }) => isSameProjectPath(path, workspacePath));
    // After the chooser `project` is still undefined, so the task goes to the current workspace,
    // which `openProjectFolder` has just replaced.
    if (project || (await openProjectFolder())) await startNewTask(prompt, project?.path);
  }

  return {
    activateProject,
    startNewTask,
    openProjectFolder,
    newTaskCommand,
    newTaskInProject: (path: string) => startNewTask(undefined, path),
    openProjectAndStartTask: async () => {
      const settings = await openProjectFolder();
      if (settings && (await startNewTask()))
        shell.showToast(`已打开项目并新建任务：${baseName(settings.workspacePath)}`);
    },
    createImageTask: (description: string) => newTaskCommand(`请创建图像：${description}`),
  };
}
