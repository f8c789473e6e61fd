// The files that earlier turns have made. Answers rarely name them, and a turn that was stopped has no answer at all.

import type { Task } from '../../../contracts/task.ts';

const MAX_LISTED_FILES = 20;

export function taskDeliverablesContext({ artifacts }: Pick<Task, 'artifacts'>): string {
  const paths = [...new Set(artifacts.map(({ path }) => path))].slice(-MAX_LISTED_FILES);
  if (paths.length === 0) return '';
  return [
    '\n\n<task-deliverables>',
    '本任务此前各轮生成的文件如下，最新的在最后。已有的结果先读取，不必重做；统计运行的脚本与报告在同一目录。',
    ...paths.map((path) => `- ${JSON.stringify(path)}`),
    '</task-deliverables>',
  ].join('\n');
}
