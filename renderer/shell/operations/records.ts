/*
 * Holds the small changes of store records that the other operations build on. `withTasks` and
 * `without` are pure helpers that produce new values, while `recordOperations` applies changes to
 * the store.
 */
import type { AutomationRecord } from '../../../contracts/automations.ts';
import type { PublicSettings } from '../../../contracts/settings.ts';
import type { AttachmentRecord, Task } from '../../../contracts/task.ts';
import type { VaultState } from '../../../contracts/vault.ts';
import type { ShellStore, StateChange } from '../state/shell-store.ts';

/**
 * Both fields get the same array, so a caller can't update one list and forget the other.
 */
export function withTasks(tasks: Task[]): StateChange {
  return { tasks, listedTasks: tasks };
}

/**
 * Builds a new map and leaves the given one untouched. Keys that aren't in it are ignored.
 */
export function without<Value>(map: Record<string, Value>, keys: readonly string[]): Record<string, Value> {
  return Object.fromEntries(Object.entries(map).filter(([key]) => !keys.includes(key)));
}

/** Changes of the page's copies. None of them reaches the main process. */
export function recordOperations({ get, set }: ShellStore) {
  const updateTasks = (update: (tasks: Task[]) => Task[]) => {
    // Before the page has booted, task changes are dropped; `bootstrap` then sets the whole list.
    if (get().booted) set(({ tasks }) => withTasks(update(tasks)));
  };

  return {
    updateTasks,
    /** The record goes first in the list and replaces every older copy. */
    applyTaskUpdate: (task: Task) => updateTasks((tasks) => [task, ...tasks.filter(({ id }) => id !== task.id)]),
    /** Changes the current record in its place. */
    changeTask: (taskId: string, change: (task: Task) => Task) =>
      updateTasks((tasks) => tasks.map((task) => (task.id === taskId ? change(task) : task))),
    replaceSettings: (settings: PublicSettings) => set({ settings }),
    replaceVaultState: (vault: VaultState) => set({ vault }),
    replaceAutomations: (automations: AutomationRecord[]) => set({ automations }),
    // A task without an entry starts from an empty list, so `change` needn't handle undefined.
    changeAttachments: (taskId: string, change: (attachments: AttachmentRecord[]) => AttachmentRecord[]) =>
      set(({ nextTurnAttachments: all }) => ({ nextTurnAttachments: { ...all, [taskId]: change(all[taskId] ?? []) } })),
  };
}
