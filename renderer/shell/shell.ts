import { appearanceOperations } from './appearance/custom-theme.ts';
import { basicOperations } from './operations/basics.ts';
import { fileOperations } from './operations/files.ts';
import { projectOperations } from './operations/projects.ts';
import { taskCreationOperations } from './operations/task-creation.ts';
import { taskRevealOperations } from './operations/task-reveal.ts';
import { taskOperations } from './operations/tasks.ts';
import { windowOperations } from './operations/window.ts';
import { initialState } from './state/initial-state.ts';
import { createShellStore } from './state/shell-store.ts';

/**
 * The page's state and everything that can be done to it. The operations keep their identity for the page's life,
 * and none of them rejects: a failure shows as a toast.
 */
export function createShell() {
  const basics = basicOperations(createShellStore(initialState()));
  const creation = taskCreationOperations(basics);
  return {
    ...basics,
    ...creation,
    ...taskOperations(basics),
    ...taskRevealOperations(basics),
    ...projectOperations({ ...basics, ...creation }),
    ...fileOperations(basics),
    ...windowOperations(basics),
    ...appearanceOperations(basics.store),
  };
}

export type Shell = ReturnType<typeof createShell>;
