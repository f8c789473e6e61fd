import type { FileChange, Task, TaskArtifact } from '../../contracts/task.ts';

/** A task keeps the record of a deliverable whose file the user has taken back. */
export interface ListedArtifact extends TaskArtifact {
  isReverted?: boolean;
}

/** The files that a task created and of which every change is reverted, so that they are gone. */
export function revertedFiles(changes: readonly FileChange[]): Set<string> {
  const isGone = new Map<string, boolean>();
  for (const { path, operation, reviewStatus } of changes) {
    isGone.set(path, (isGone.get(path) ?? operation === 'added') && reviewStatus === 'reverted');
  }
  return new Set([...isGone.keys()].filter((path) => isGone.get(path)));
}

export function listedArtifacts({ artifacts, changes }: Pick<Task, 'artifacts' | 'changes'>): ListedArtifact[] {
  const gone = revertedFiles(changes);
  return artifacts.map((artifact) => (gone.has(artifact.path) ? { ...artifact, isReverted: true } : artifact));
}
