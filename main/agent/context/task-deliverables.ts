// The files that earlier turns have made. Answers rarely name them, and a turn that was stopped has no answer at all.

import { posix } from 'node:path';
import type { FileChange, TaskArtifact } from '../../../contracts/task.ts';
import { SCRIPT_NAMES } from '../../outputs/analysis-runtime.ts';

const MAX_LISTED_FILES = 20;

interface TaskFiles {
  artifacts: readonly Pick<TaskArtifact, 'path'>[];
  changes: readonly Pick<FileChange, 'path'>[];
}

export function taskDeliverablesContext({ artifacts, changes }: TaskFiles): string {
  const deliverables = [...new Set(artifacts.map(({ path }) => path))].slice(-MAX_LISTED_FILES);
  if (deliverables.length === 0) return '';
  const scripts = changes.map(({ path }) => path).filter(isRunScript);
  // A run's script stands beside its report and is no deliverable, but what it drew is changed there.
  const paths = deliverables.flatMap((path) => [...scripts.filter((script) => isBeside(script, path)), path]);
  return [
    '\n\n<task-deliverables>',
    '本任务此前各轮生成的文件如下，最新的在最后。已有的结果先读取，不必重做；要改动统计运行的结果，直接读取列出的脚本。',
    ...[...new Set(paths)].map((path) => `- ${JSON.stringify(path)}`),
    '</task-deliverables>',
  ].join('\n');
}

function isRunScript(path: string): boolean {
  return Object.values(SCRIPT_NAMES).includes(posix.basename(path));
}

function isBeside(path: string, other: string): boolean {
  return posix.dirname(path) === posix.dirname(other);
}
