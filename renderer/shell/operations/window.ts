/*
 * Loads the page's first state and passes window commands to the desktop. `bootstrap` fetches the
 * records, from the demo when there is no desktop, and sets them together with the first
 * selection. Zoom and the about window do nothing without the desktop.
 */
import { failureText } from '../../kit/kit.ts';
import { demoSnapshot } from '../demo/demo-snapshot.ts';
import { defaultVaultState } from '../state/initial-state.ts';
import { selectTaskLists } from '../state/selectors.ts';
import type { ShellState } from '../state/shell-state.ts';
import type { Basics } from './basics.ts';
import { withTasks } from './records.ts';

/** The task that the page's address names, else the first that is not archived. */
function firstSelection(state: ShellState): string {
  const { topLevel, visibleIds } = selectTaskLists(state);
  // Limited to visible top-level tasks, so an address that names a sub-task or a hidden task falls
  // through to the next choice.
  const candidates = topLevel.filter(({ id }) => visibleIds.has(id));
  const askedId = new URLSearchParams(window.location.search).get('task');
  const task = candidates.find(({ id }) => id === askedId) ?? candidates.find(({ archivedAt }) => !archivedAt);
  // If all candidates are archived the first of them is taken, and without candidates the
  // selection is empty.
  return (task ?? candidates[0])?.id ?? '';
}

export function windowOperations(shell: Basics) {
  const { set } = shell.store;
  return {
    bootstrap: async () => {
      // Clears the message of an earlier attempt, so that a retry starts clean.
      set({ bootstrapError: '' });
      try {
        const { settings, tasks, dataRecovery, localVault } = window.quillfen
          ? await window.quillfen.bootstrap()
          : demoSnapshot();
        const records = {
          booted: true,
          settings,
          ...withTasks(tasks),
          dataRecovery,
          vault: localVault ?? defaultVaultState,
        };
        // The selection has to be worked out from the new records, which aren't in the store yet,
        // so they are laid over the old state first. A single `set` means the page never shows as
        // booted without its selection.
        set((state) => ({ ...records, selectedId: firstSelection({ ...state, ...records }) }));
      } catch (error) {
        set({ bootstrapError: failureText(error, '无法读取本地工作空间，请稍后重试。') });
      }
    },
    zoom: (direction: 'in' | 'out' | 'reset') =>
      shell.attempt('界面缩放失败', async () => {
        const factor = await window.quillfen?.zoomWindow(direction);
        // A factor of 1.25 is shown as 125%. Without an answer there is no toast.
        if (factor) shell.showToast(`界面缩放 ${Math.round(factor * 100)}%`);
      }),
    showAbout: () =>
      shell.attempt('无法打开关于窗口', async () => {
        await window.quillfen?.showAbout();
      }),
  };
}
