/*
 * Answers a handful of the bridge's workspace and task requests from data held in the page. Each
 * answer is a new object built from the `tasks` and `settings` passed in, which are not modified.
 * A caller who wants a change to last has to store the answer and pass the updated data to the
 * next `demoRequests` call.
 */
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { PublicSettings } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { createTaskRecord, isSameProjectPath, localEnvironment } from '../../kit/kit.ts';

type LocalRequests = Pick<
  DesktopBridge,
  | 'activateWorkspacePath'
  | 'removeRecentWorkspace'
  | 'renameWorkspace'
  | 'moveTaskToWorkspace'
  | 'renameTask'
  | 'setTaskPinned'
  | 'setTaskArchived'
  | 'forkTask'
>;

function forkOf(source: Task, sourceMessageId: string | undefined): Task {
  // Finds how many messages the fork takes, including the named one. A match at index 2 gives 3,
  // so messages 0 to 2 are copied. No match gives -1 + 1 = 0, and the whole conversation is taken
  // instead.
  const end = source.messages.findIndex(({ id }) => id === sourceMessageId) + 1 || source.messages.length;
  const fork = createTaskRecord(`${source.title} · 分支`, source.workspacePath);
  // Starts from a fresh record, so only the fields named below come from the source. Messages
  // receive new ids, and an assistant's message counts as completed whatever its status was.
  return {
    ...fork,
    professionalProfile: source.professionalProfile,
    messages: source.messages.slice(0, end).map(({ role, content, attachments, createdAt }) => ({
      id: crypto.randomUUID(),
      role,
      content,
      attachments,
      createdAt,
      status: role === 'assistant' ? 'completed' : undefined,
    })),
    fork: { sourceTaskId: source.id, sourceMessageId, sourceTitle: source.title, forkedAt: fork.createdAt },
  };
}

/** Answers from the page's own copies, for a page that runs without a main process. */
export function demoRequests({ tasks, settings }: { tasks: Task[]; settings: PublicSettings }): LocalRequests {
  // Taken once per `demoRequests` call, so all changes made through one returned object carry the
  // same time.
  const now = new Date().toISOString();
  // Throws for an unknown id. Both users, `changed` and `forkTask`, are async, so the caller sees
  // a rejected promise and not an exception.
  const taskOf = (taskId: string) => {
    const task = tasks.find(({ id }) => id === taskId);
    if (!task) throw new Error('任务不存在。');
    return task;
  };
  // `updatedAt` comes last and so overrides any value in `change`. A key set to undefined counts
  // as a change too, which is how unpinning and unarchiving clear their dates.
  const changed = async (taskId: string, change: Partial<Task>) => ({ ...taskOf(taskId), ...change, updatedAt: now });

  return {
    activateWorkspacePath: async (workspacePath) => ({ ...settings, workspacePath }),
    removeRecentWorkspace: async (path) => {
      const recentWorkspaces = settings.recentWorkspaces.filter((project) => !isSameProjectPath(project.path, path));
      // Removing the current project moves on to the first one left. If none is left, or another
      // project was removed, `workspacePath` stays as it is.
      const successor = isSameProjectPath(settings.workspacePath, path) ? recentWorkspaces[0] : undefined;
      return { ...settings, recentWorkspaces, workspacePath: successor?.path ?? settings.workspacePath };
    },
    renameWorkspace: async ({ path, name }) => ({
      ...settings,
      recentWorkspaces: settings.recentWorkspaces.map((project) =>
        isSameProjectPath(project.path, path) ? { ...project, name } : project,
      ),
    }),
    // The old project's id is cleared and the environment rebuilt, so neither keeps pointing at
    // the folder that the task has left.
    moveTaskToWorkspace: ({ taskId, workspacePath }) =>
      changed(taskId, { workspacePath, projectId: undefined, environment: localEnvironment(workspacePath) }),
    renameTask: (taskId, title) => changed(taskId, { title: title.trim() }),
    setTaskPinned: (taskId, pinned) => changed(taskId, { pinnedAt: pinned ? now : undefined }),
    setTaskArchived: (taskId, archived) => changed(taskId, { archivedAt: archived ? now : undefined }),
    forkTask: async (taskId, messageId) => forkOf(taskOf(taskId), messageId),
  };
}
