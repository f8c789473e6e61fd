/*
 * Handles what concerns the window and the system around it: opening and revealing paths, web
 * links, file dialogs, zoom and menu commands. Paths are first resolved against a task's or the
 * current workspace, and links are reduced to http or https, before the system gets them. The
 * requests return results, while the messages act on the window that sent them. Failures that the
 * system reports as text are turned into errors here where a request checks them.
 */
import { stat } from 'node:fs/promises';
import { isOneOf, trimmedText } from '../../../contracts/values.ts';
import { EDIT_COMMANDS } from '../../../contracts/window.ts';
import type { AppWindow } from '../../desktop/desktop.ts';
import { resolveWorkspaceTarget } from '../../workspace/workspace.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import { optionalTaskWorkspace } from '../task-lookup.ts';
import { nextZoomFactor } from '../windows/window-behavior.ts';
import type { MessageHandlers, SomeRequests } from './handlers.ts';

/** The normalised form of an http or https address. */
export function webAddress(text: string, refusal: string): string {
  // Parsing an invalid text with new URL would throw its own error; canParse leaves url undefined
  // instead, which fails both comparisons and yields the caller's refusal. The parser lower-cases
  // the scheme, so "HTTPS:" passes as well.
  const url = URL.canParse(text) ? new URL(text) : undefined;
  demand(url?.protocol === 'http:' || url?.protocol === 'https:', refusal);
  return url.href;
}

/** Outside the current project, only the very folder of a listed project can be opened. */
async function pathToOpen({ store }: Shell, path = '.', taskId?: string): Promise<string> {
  // The comparison is exact. With a listed project "/work/a", the path "/work/a" is resolved by
  // itself, but "/work/a/notes" goes through the current workspace. Once a task is named, the list
  // is not consulted.
  const isListedProject = !taskId && store.publicSettings().recentWorkspaces.some((project) => project.path === path);
  return isListedProject
    ? resolveWorkspaceTarget(path)
    : resolveWorkspaceTarget(optionalTaskWorkspace(store, taskId), path);
}

export function windowRequests(shell: Shell) {
  const { store, windows, dialogs, attachments } = shell;
  const { system } = shell.options;
  return {
    openPath: async (_, path, taskId) => system.openExternal(await pathToOpen(shell, path, taskId)),
    listDialogFolder: (_, dialogId, path) => dialogs.listFolder(dialogId, path),
    answerFileDialog: (_, dialogId, paths) => dialogs.answer(dialogId, paths),

    async openExternal(_, url) {
      const failure = await system.openExternal(webAddress(url, '仅允许打开 HTTP/HTTPS 链接。'));
      // A failure is a text from openExternal, used both as the condition and as the message.
      demand(!failure, failure);
    },
    async revealPath(_, path, taskId) {
      const target = await pathToOpen(shell, path, taskId);
      // A folder is opened itself; a file is shown by reveal and not launched. A path that does
      // not exist makes stat reject before either happens.
      return (await stat(target)).isDirectory() ? system.openExternal(target) : system.reveal(target);
    },
    async openLibraryFile(_, path, taskId, reveal) {
      // Both a path with visible text and a stored task are needed, since the attachment is
      // resolved within that task.
      demand(trimmedText(path) && store.getTask(taskId), '资料库文件所属任务不存在。');
      const target = await attachments.resolveAttachment(taskId, path);
      // The kind is checked on the resolved target, so a folder is refused whether it was to be
      // opened or revealed.
      demand((await stat(target)).isFile(), '资料库条目不是文件。');
      return reveal ? system.reveal(target) : system.openExternal(target);
    },
    async showAbout() {
      await windows.showAboutWindow();
      return true as const;
    },
    async zoomWindow(sender, direction) {
      // The step starts from the sender's present factor, and the new one is returned only after
      // the window has taken it.
      const factor = nextZoomFactor(sender.zoomFactor, direction);
      await sender.zoom(factor);
      return factor;
    },
  } satisfies SomeRequests;
}

async function toggleState(window: AppWindow, state: 'maximized' | 'fullscreen'): Promise<void> {
  // Asking for the state a window already has returns it to normal: maximized becomes normal,
  // while normal or fullscreen becomes maximized when that is the state asked for.
  await window.set({ state: (await window.state()) === state ? 'normal' : state });
}

export function windowMessages({ windows, deepLinks, quit }: Shell): MessageHandlers {
  return {
    async menuCommand(sender, command) {
      // Edit commands are passed to the window under their own name. A command that matches none
      // of the tests is ignored without an error.
      if (isOneOf(EDIT_COMMANDS, command)) await sender.edit(command);
      if (command === 'reload') await sender.reload();
      if (command === 'toggle-devtools') await sender.toggleDevTools();
      if (command === 'toggle-fullscreen') await toggleState(sender, 'fullscreen');
    },
    async windowAction(sender, action) {
      if (action === 'minimize') await sender.set({ state: 'minimized' });
      if (action === 'maximize') await toggleState(sender, 'maximized');
      if (action === 'close') await sender.close();
      if (action === 'quit') quit();
    },
    deepLinksReady(sender) {
      // Only the main window's page counts. The same message from another window must not mark the
      // page ready for deep links.
      if (sender === windows.mainWindow) deepLinks.markPageReady();
    },
  };
}
