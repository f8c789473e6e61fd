import { useEffect, useState } from 'react';
import type { UnsavedWork } from '../../../contracts/environments.ts';
import type { Task } from '../../../contracts/task.ts';

const GENERAL_WARNING = '任务的 Worktree 及其中未提交的改动会一并删除。';

/** Each on a line of its own: paths are long, and the user looks for one of them. */
function nameUnsavedWork({ fileNames, fileCount, commitCount }: UnsavedWork): string {
  const named = [
    ...fileNames,
    ...(fileCount > fileNames.length ? [`……共 ${fileCount} 个文件`] : []),
    ...(commitCount > 0 ? [`${commitCount} 个不在任何分支上的提交`] : []),
  ];
  if (named.length === 0) return GENERAL_WARNING;
  return [
    '以下内容只存在于该任务中，会永久删除：',
    ...named.map((name) => `· ${name}`),
    '要保留，请先取消，再提交到分支，或在“任务工作环境”中选择“Hand off 到 Local”。',
  ].join('\n');
}

/** What a deletion takes with it, for a task that has a worktree of its own. It takes a moment to find out. */
export function useUnsavedWork({ id, environment }: Task): { isLookedUp: boolean; warning?: string } {
  const isAsked = environment.mode === 'worktree' && environment.managed && window.quillfen !== undefined;
  const [warning, setWarning] = useState<string>();
  useEffect(() => {
    if (!isAsked) return;
    void window.quillfen?.inspectUnsavedWork(id).then(
      (work) => setWarning(nameUnsavedWork(work)),
      () => setWarning(GENERAL_WARNING),
    );
  }, [id, isAsked]);
  return { isLookedUp: !isAsked || warning !== undefined, warning };
}
