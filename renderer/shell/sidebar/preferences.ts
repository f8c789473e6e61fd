/*
 * Keeps the sidebar's view settings under fixed storage keys and offers them to components as
 * value and setter pairs. The stored entries are created once, when the module loads, and the hook
 * subscribes its caller to each of them, so a component can pass single preferences on without
 * knowing how they are kept.
 */
import { sharedList, sharedMap, storedChoice, storedFlag, useStoredValue } from '../../kit/kit.ts';

/**
 * The single source for the type, the accepted stored values and the order of the sort menu.
 */
export const SORT_MODES = ['priority', 'recent', 'manual'] as const;
export type SidebarSortMode = (typeof SORT_MODES)[number];

/**
 * Renaming a key abandons what was saved under it. Pinned tasks and projects start in manual
 * order, recent tasks by recency.
 */
const stored = {
  pinnedOpen: storedFlag('quillfen.sidebar.pinned', true),
  projectsOpen: storedFlag('quillfen.sidebar.projects', true),
  recentOpen: storedFlag('quillfen.sidebar.recent', true),
  pinnedSort: storedChoice('quillfen.sidebar.pinned-sort', SORT_MODES, 'manual'),
  projectSort: storedChoice('quillfen.sidebar.project-sort', SORT_MODES, 'manual'),
  recentSort: storedChoice('quillfen.sidebar.recent-sort', SORT_MODES, 'recent'),
  pinnedProjects: sharedList('quillfen.sidebar.pinned-projects'),
  projectOrder: sharedList('quillfen.sidebar.project-order'),
  pinnedOrder: sharedList('quillfen.sidebar.pinned-order'),
  taskOrder: sharedList('quillfen.sidebar.task-order'),
  allTasksShown: sharedMap('quillfen.sidebar.expanded-project-tasks', (shown) => typeof shown === 'boolean'),
};

export interface Preference<Value> {
  value: Value;
  set: (value: Value) => void;
}

/**
 * Turns the tuple from the hook into named fields, which lets it travel as one prop.
 */
function preference<Value>([value, set]: [Value, (value: Value) => void]): Preference<Value> {
  return { value, set };
}

/** How the user wants to see the lists. */
export function useSidebarPreferences() {
  // Each line calls a hook, so the calls must stay unconditional and in the same order.
  return {
    pinnedOpen: preference(useStoredValue(stored.pinnedOpen)),
    projectsOpen: preference(useStoredValue(stored.projectsOpen)),
    recentOpen: preference(useStoredValue(stored.recentOpen)),
    pinnedSort: preference(useStoredValue(stored.pinnedSort)),
    projectSort: preference(useStoredValue(stored.projectSort)),
    recentSort: preference(useStoredValue(stored.recentSort)),
    pinnedProjects: preference(useStoredValue(stored.pinnedProjects)),
    projectOrder: preference(useStoredValue(stored.projectOrder)),
    pinnedOrder: preference(useStoredValue(stored.pinnedOrder)),
    taskOrder: preference(useStoredValue(stored.taskOrder)),
    allTasksShown: preference(useStoredValue(stored.allTasksShown)),
  };
}

/**
 * Derived from the hook, so a preference added there appears in the type by itself.
 */
export type SidebarPreferences = ReturnType<typeof useSidebarPreferences>;
