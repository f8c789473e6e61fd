import { useEffect, useState } from 'react';
import type { Task, TaskSearchResult } from '../../../contracts/task.ts';
import { newestFirst } from '../../kit/kit.ts';

const MAX_LOCAL_RESULTS = 16;
const MAX_RESULTS = 40;
const SEARCH_DELAY_MS = 70;

export const paletteMatchKindLabels: Record<TaskSearchResult['matchKind'], string> = {
  title: '标题',
  message: '正文',
  branch: '分支',
  artifact: '成果',
  activity: '过程',
  goal: '目标',
  plan: '计划',
};

/** Without a query, the pinned and the latest tasks. */
function titleMatches(tasks: Task[], query: string): TaskSearchResult[] {
  const found = query
    ? tasks.filter(({ title }) => title.toLowerCase().includes(query))
    : tasks.toSorted((a, b) => Number(!a.pinnedAt) - Number(!b.pinnedAt) || newestFirst(a.updatedAt, b.updatedAt));
  return found.slice(0, MAX_LOCAL_RESULTS).map((task) => ({
    taskId: task.id,
    title: task.title,
    matchKind: 'title',
    preview: task.environment.branch || task.professionalProfile,
    updatedAt: task.updatedAt,
    archived: Boolean(task.archivedAt),
    pinned: Boolean(task.pinnedAt),
    branch: task.environment.branch,
    score: query ? 100 : 0,
  }));
}

/** Title matches show at once; the main process's full-text results take their place. */
export function useTaskSearch(tasks: Task[], input: string): { results: TaskSearchResult[]; busy: boolean } {
  const query = input.trim().toLowerCase();
  const bridge = query ? window.quillfen : undefined;
  // Without results the search has failed, and the title matches stay.
  const [answer, setAnswer] = useState<{ input: string; results?: TaskSearchResult[] }>();

  useEffect(() => {
    if (!bridge) return undefined;
    let current = true;
    const settle = (results?: TaskSearchResult[]) => current && setAnswer({ input, results });
    const timer = setTimeout(
      () => bridge.searchTasks(input, MAX_RESULTS).then(settle, () => settle()),
      SEARCH_DELAY_MS,
    );
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [bridge, input, tasks]);

  // The answer stays while a running task makes the search repeat, or the list would flicker under the pointer.
  const answered = bridge && answer?.input === input ? answer : undefined;
  return { results: answered?.results ?? titleMatches(tasks, query), busy: Boolean(bridge) && !answered };
}
