/*
 * Carries out links that open the app at a certain place. A link waits as `pendingDeepLink` in the
 * store until `booted` is set, then `followPendingDeepLink` takes it out and `followDeepLink` maps
 * its type to a call on the shell.
 */
import type { DeepLinkAction } from '../../contracts/window.ts';
import type { Shell } from './shell.ts';
import { selectTaskLists } from './state/selectors.ts';

export function followDeepLink(shell: Shell, link: DeepLinkAction): void {
  switch (link.type) {
    case 'task':
      // Only top-level tasks count. An id found nowhere among them ends in a failure message and
      // leaves the view as it is.
      if (!selectTaskLists(shell.store.get()).topLevel.some(({ id }) => id === link.taskId)) {
        return shell.showToast('深链接中的任务不存在或已被删除', 'failure');
      }
      return void shell.revealTask(link.taskId);
    case 'settings':
      return shell.openSettings(link.section);
    case 'skills':
      return shell.openCustomize();
    case 'automations':
      return shell.openAutomations();
    case 'search':
      return shell.openPalette('tasks', link.query ?? '');
    case 'quick-chat':
      return shell.resumeSideChat(link.prompt);
    case 'new-task':
      void shell.attempt('无法打开深链接工作区', async () => {
        // With no path in the link, or no bridge to activate it, `settings` is falsy and the
        // prompt goes to the ordinary new-task command. Otherwise the new settings are put in
        // place before the task starts.
        const settings = link.workspacePath && (await window.quillfen?.activateWorkspacePath(link.workspacePath));
        if (!settings) return shell.newTaskCommand(link.prompt);
        shell.replaceSettings(settings);
        await shell.startNewTask(link.prompt);
      });
  }
}

/** A link waits in its one slot until the page has its records. */
export function followPendingDeepLink(shell: Shell): void {
  const { booted, pendingDeepLink } = shell.store.get();
  if (!booted || !pendingDeepLink) return;
  // Emptied before the link is followed. This function runs on store changes, so a link still in
  // the slot would be followed again by the next one.
  shell.store.set({ pendingDeepLink: undefined });
  followDeepLink(shell, pendingDeepLink);
}
