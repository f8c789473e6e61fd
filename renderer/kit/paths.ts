import type { Task } from '../../contracts/task.ts';

export function baseName(path: string): string {
  return (
    path
      .replace(/[/\\]+$/, '')
      .split(/[/\\]/)
      .at(-1) || path
  );
}

/** For workspace-relative paths, which always use "/". */
export function parentPath(relativePath: string): string {
  return relativePath.split('/').filter(Boolean).slice(0, -1).join('/') || '.';
}

export function fileExtension(name: string): string {
  return /\.([a-z0-9]+)$/.exec(name.toLowerCase())?.[1] ?? '';
}

export function normalizeProjectPath(path = ''): string {
  return path
    .trim()
    .replace(/[/\\]+/g, '/')
    .replace(/\/$/, '')
    .toLowerCase();
}

export function isSameProjectPath(first: string | undefined, second: string | undefined): boolean {
  return normalizeProjectPath(first) === normalizeProjectPath(second);
}

type PlacedTask = Pick<Task, 'workspacePath' | 'environment'>;

// The lists ask for every task and every project on each change; records never change in place.
const foldersOfTask = new WeakMap<PlacedTask, string[]>();

function taskFolders(task: PlacedTask): string[] {
  let folders = foldersOfTask.get(task);
  if (!folders) {
    const { sourceWorkspacePath, repositoryRoot } = task.environment;
    folders = [task.workspacePath, sourceWorkspacePath, repositoryRoot].map((path) => normalizeProjectPath(path));
    foldersOfTask.set(task, folders);
  }
  return folders;
}

/** The test of `taskInProject` for many tasks. */
export function inProject(projectPath: string | undefined): (task: PlacedTask) => boolean {
  const project = normalizeProjectPath(projectPath);
  const inside = `${project}/`;
  return (task) =>
    project !== '' && taskFolders(task).some((folder) => folder === project || folder.startsWith(inside));
}

/** A task in a worktree belongs to the project of its source folder, one on a sub-folder to the enclosing project. */
export function taskInProject(task: PlacedTask, projectPath: string | undefined): boolean {
  return inProject(projectPath)(task);
}
