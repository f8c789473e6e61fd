import { stat } from 'node:fs/promises';
import { basename, isAbsolute, relative, resolve } from 'node:path';
import type { AppSettings, RecentWorkspace } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { asList, asText, distinct } from '../../../contracts/values.ts';
import type { StoreData } from '../document/store-data.ts';
import { collapseSpace, filledText, now } from '../stored-values.ts';
import { removeTasks } from '../tasks/task-list.ts';

const MAX_OPEN_PROJECTS = 8;
const MAX_HIDDEN_PROJECTS = 24;
const MAX_PROJECT_NAME_LENGTH = 80;

export function pathIsWithin(root: string, candidate: string): boolean {
  const path = relative(root, candidate);
  return !path.startsWith('..') && !isAbsolute(path);
}

/** On every platform, paths that differ only in letter case name one project. An empty path names none. */
export function isSameFolder(a: string, b: string): boolean {
  return a !== '' && b !== '' && resolve(a).toLocaleLowerCase() === resolve(b).toLocaleLowerCase();
}

export function belongsToFolder({ workspacePath, environment }: Task, folder: string): boolean {
  const paths = distinct([workspacePath, environment.sourceWorkspacePath, environment.repositoryRoot]);
  return paths.some((path) => path?.trim() && pathIsWithin(folder, path));
}

export function newProject(folder: string, lastOpenedAt = now()): RecentWorkspace {
  const path = resolve(folder);
  return { name: basename(path) || path, path, lastOpenedAt };
}

export function findProject(settings: AppSettings, folder: string): RecentWorkspace | undefined {
  return settings.recentWorkspaces.find(({ path }) => isSameFolder(path, folder));
}

export function activeProjectFolder(settings: AppSettings): string | undefined {
  return (findProject(settings, settings.workspacePath) ?? settings.recentWorkspaces[0])?.path;
}

function isHidden(settings: AppSettings, folder: string): boolean {
  return settings.hiddenRecentWorkspaces.some((path) => isSameFolder(path, folder));
}

function isInOpenProject(settings: AppSettings, task: Task): boolean {
  return settings.recentWorkspaces.some(({ path }) => belongsToFolder(task, path));
}

/** The page shows only the tasks of listed projects, so a project with tasks never drops off the list. */
export function rememberWorkspace({ settings, tasks }: StoreData, folder: string, isOpenedNow = true): void {
  if (isHidden(settings, folder)) return;
  const listed = findProject(settings, folder);
  const project = newProject(folder, isOpenedNow ? undefined : listed?.lastOpenedAt);
  if (listed) project.name = listed.name;
  const others = settings.recentWorkspaces.filter(({ path }) => !isSameFolder(path, folder));
  settings.recentWorkspaces = [project, ...others].filter(
    ({ path }, index) => index < MAX_OPEN_PROJECTS || tasks.some((task) => belongsToFolder(task, path)),
  );
}

/** Lists the projects of tasks that no open project contains, unless the user removed them. */
export function relistProjectsOfTasks({ settings, tasks }: StoreData): void {
  for (const task of tasks) {
    if (task.collaboration || isInOpenProject(settings, task)) continue;
    const folder = task.environment.sourceWorkspacePath;
    if (isHidden(settings, folder) || findProject(settings, folder)) continue;
    settings.recentWorkspaces.push(newProject(folder, task.updatedAt));
  }
}

export function activateProject(data: StoreData, folder: string): void {
  const { settings } = data;
  settings.workspacePath = resolve(folder);
  settings.hiddenRecentWorkspaces = settings.hiddenRecentWorkspaces.filter((path) => !isSameFolder(path, folder));
  rememberWorkspace(data, folder);
}

/** The tasks that no other project contains, with their sub-tasks. */
export function tasksLeavingWith({ settings, tasks }: StoreData, folder: string): Task[] {
  const others = settings.recentWorkspaces.filter(({ path }) => !isSameFolder(path, folder));
  const stays = (task: Task) =>
    !belongsToFolder(task, folder) || others.some(({ path }) => belongsToFolder(task, path));
  const stayingIds = new Set(tasks.filter((task) => !task.collaboration && stays(task)).map((task) => task.id));
  return tasks.filter((task) => !stayingIds.has(task.collaboration?.parentTaskId ?? task.id));
}

export function removeProject(data: StoreData, folder: string): void {
  // An empty path would resolve to the folder that the process was started in.
  if (!filledText(folder)) throw new Error('项目不存在或已从项目空间移除。');
  const { settings } = data;
  settings.recentWorkspaces = settings.recentWorkspaces.filter(({ path }) => !isSameFolder(path, folder));
  const leaving = new Set(tasksLeavingWith(data, folder));
  removeTasks(data, (task) => leaving.has(task));

  const otherHidden = settings.hiddenRecentWorkspaces.filter((path) => !isSameFolder(path, folder));
  settings.hiddenRecentWorkspaces = [resolve(folder), ...otherHidden].slice(0, MAX_HIDDEN_PROJECTS);
  if (isSameFolder(settings.workspacePath, folder)) settings.workspacePath = settings.recentWorkspaces[0]?.path ?? '';
}

export function renameProject(settings: AppSettings, folder: string, name: string): void {
  const cleanName = collapseSpace(asText(name)).slice(0, MAX_PROJECT_NAME_LENGTH);
  if (!cleanName) throw new Error('项目名称不能为空。');
  const project = findProject(settings, folder);
  if (!project) throw new Error('项目不存在或已从项目空间移除。');
  project.name = cleanName;
}

export async function checkedDroppedFolders(paths: unknown): Promise<string[]> {
  const given = asList(paths).flatMap((path) => filledText(path) ?? []);
  const folders = distinct(given.map((path) => resolve(path))).slice(0, MAX_OPEN_PROJECTS);
  if (folders.length === 0) throw new Error('请从资源管理器拖入项目文件夹。');
  for (const folder of folders) {
    // What can't be examined can't be opened either.
    const entry = await stat(folder).catch(() => undefined);
    if (!entry?.isDirectory()) throw new Error(`只能拖入文件夹：${basename(folder)}`);
  }
  return folders;
}
