/*
 * Builds the single table of request handlers from the families and registers each entry with the
 * browser. A handler's property name is its channel name, so renaming a method renames the channel
 * that the page has to call. Every family function runs once per registration, so whatever it
 * creates for itself, such as a helper object, is shared by all later calls to its handlers.
 */
import type { AppBrowser } from '../../desktop/desktop.ts';
import type { Shell } from '../shell.ts';
import { analysisRequests } from './analysis-requests.ts';
import { attachmentRequests } from './attachment-requests.ts';
import { automationRequests } from './automation-requests.ts';
import { browserRequests } from './browser-requests.ts';
import { changeReviewRequests } from './change-review-requests.ts';
import { contextRequests } from './context-requests.ts';
import { extensionRequests } from './extension-requests.ts';
import { dictationRequests } from './dictation-requests.ts';
import { gitRequests } from './git-requests.ts';
import type { RequestHandlers } from './handlers.ts';
import { projectRequests } from './project-requests.ts';
import { researchRequests } from './research-requests.ts';
import { runRequests } from './run-requests.ts';
import { settingsRequests } from './settings-requests.ts';
import { taskRequests } from './task-requests.ts';
import { terminalRequests } from './terminal-requests.ts';
import { updateRequests } from './update-requests.ts';
import { vaultRequests } from './vault-requests.ts';
import { windowMessages, windowRequests } from './window-requests.ts';
import { workspaceRequests } from './workspace-requests.ts';

/**
 * The return type makes the compiler report a request that no family handles. This works because
 * the families use satisfies, which keeps their exact keys; annotated as SomeRequests, every key
 * would be optional. When two families share a name, the one spread later wins.
 */
function requestHandlers(shell: Shell): RequestHandlers {
  return {
    ...taskRequests(shell),
    ...projectRequests(shell),
    ...contextRequests(shell),
    ...runRequests(shell),
    ...changeReviewRequests(shell),
    ...settingsRequests(shell),
    ...extensionRequests(shell),
    ...researchRequests(shell),
    ...browserRequests(shell),
    ...attachmentRequests(shell),
    ...windowRequests(shell),
    ...workspaceRequests(shell),
    ...analysisRequests(shell),
    ...gitRequests(shell),
    ...terminalRequests(shell),
    ...vaultRequests(shell),
    ...automationRequests(shell),
    ...dictationRequests(shell),
    ...updateRequests(shell),
  };
}

/** Puts every handler behind the browser's trust test; no channel exists outside it. */
export function registerIpc(shell: Shell, browser: AppBrowser): void {
  for (const [channel, handler] of Object.entries(requestHandlers(shell))) browser.handle(channel, handler);
  // Messages have a table of their own and are registered with on, not with handle like the
  // requests.
  for (const [channel, listener] of Object.entries(windowMessages(shell))) browser.on(channel, listener);
}
