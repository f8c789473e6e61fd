/*
 * Gathers the artifacts and message attachments of tasks into one list of files and narrows that
 * list for display. buildLibraryIndex merges repeated paths and sorts the result; filterLibrary
 * and libraryFolders both take that sorted list and rely on its order, the first to cut off the
 * recent tab, the second to order the folders.
 */
import type { Task } from '../../../contracts/task.ts';
import { baseName, newestFirst } from '../../kit/kit.ts';

export interface LibraryEntry {
  /** The task's id, ":" and the path in lower case. */
  key: string;
  taskId: string;
  taskTitle: string;
  name: string;
  path: string;
  kind: 'image' | 'file';
  updatedAt: string;
  source: '成果' | '附件';
}

export type LibraryTab = 'recent' | 'favorites' | 'folders' | 'images' | 'all';

export interface LibraryFilter {
  tab: LibraryTab;
  favorites: string[];
  folderTaskId?: string;
  search: string;
}

const IMAGE_PATH = /\.(png|jpe?g|gif|webp|bmp|svg)$/i;
const MAX_RECENT_ENTRIES = 80;

function entriesOf(task: Task): LibraryEntry[] {
  const entry = (
    { name, path }: { name: string; path: string },
    source: LibraryEntry['source'],
    isImage: boolean,
    updatedAt: string,
  ): LibraryEntry => ({
    key: `${task.id}:${path.toLowerCase()}`,
    taskId: task.id,
    taskTitle: task.title,
    name: name || baseName(path),
    path,
    kind: isImage || IMAGE_PATH.test(path) ? 'image' : 'file',
    updatedAt,
    source,
  });
  // Attachments restored from the vault have no path.
  const hasPath = ({ path }: { path?: string }) => Boolean(path?.trim());
  // Artifacts come before attachments; buildLibraryIndex needs this order to prefer the artifact
  // when times are equal.
  return [
    ...task.artifacts
      .filter(hasPath)
      .map((artifact) => entry(artifact, '成果', artifact.type === 'figure', artifact.updatedAt)),
    ...task.messages.flatMap(({ attachments = [], createdAt }) =>
      attachments
        .filter(hasPath)
        .map((file) =>
          entry(file, '附件', file.kind === 'image' || file.kind === 'raster', file.modifiedAt ?? createdAt),
        ),
    ),
  ];
}

/** Every deliverable and attachment, newest first. */
export function buildLibraryIndex(tasks: Task[]): LibraryEntry[] {
  const index = new Map<string, LibraryEntry>();
  for (const entry of tasks.flatMap(entriesOf)) {
    const held = index.get(entry.key);
    // Only a strictly later time replaces the held entry, so a tie keeps the first one. The times
    // are compared as text, which follows the calendar only while they share one sortable format.
    if (!held || entry.updatedAt > held.updatedAt) index.set(entry.key, entry);
  }
  return [...index.values()].sort((a, b) => newestFirst(a.updatedAt, b.updatedAt));
}

export function filterLibrary(
  index: LibraryEntry[],
  { tab, favorites, folderTaskId, search }: LibraryFilter,
): LibraryEntry[] {
  // A blank search becomes an empty query, which every text includes, so it filters nothing out.
  const query = search.trim().toLowerCase();
  const found = index.filter(
    ({ key, kind, taskId, name, taskTitle, path }) =>
      (tab !== 'favorites' || favorites.includes(key)) &&
      (tab !== 'images' || kind === 'image') &&
      (!folderTaskId || taskId === folderTaskId) &&
      `${name} ${taskTitle} ${path}`.toLowerCase().includes(query),
  );
  // The cut comes after the filter: a search on this tab yields the first 80 matches, not the
  // matches among the newest 80 entries.
  return tab === 'recent' ? found.slice(0, MAX_RECENT_ENTRIES) : found;
}

export interface LibraryFolder {
  taskId: string;
  taskTitle: string;
  count: number;
}

/** One for each task with entries; the task with the newest file comes first. */
export function libraryFolders(index: LibraryEntry[]): LibraryFolder[] {
  const folders = new Map<string, LibraryFolder>();
  for (const { taskId, taskTitle } of index) {
    // Setting a key again keeps its place in the Map, so the newest-first order of the index
    // carries over. Entries of tasks A, B, A give A with 2, then B with 1.
    folders.set(taskId, { taskId, taskTitle, count: (folders.get(taskId)?.count ?? 0) + 1 });
  }
  return [...folders.values()];
}
