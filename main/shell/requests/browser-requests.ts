/*
 * Answers requests about web pages shown inside the application: taking and releasing views,
 * loading and steering them, and binding them to a task. One BrowserViews instance holds the state
 * behind the handlers, and a view is looked up by the sending window together with its id.
 * Handlers that need a live page use pageOf, which fails when the view is gone, while showing and
 * unbinding let that pass.
 */
import { PAGE_MOVES } from '../../../contracts/browser.ts';
import { errorMessage } from '../../../contracts/errors.ts';
import { asText, isOneOf, trimmedText } from '../../../contracts/values.ts';
import type { AppWindow } from '../../desktop/desktop.ts';
import { inspectAgentReach } from '../../research/agent-reach.ts';
import { BrowserViews } from '../browser/browser-views.ts';
import { readPageInput, readPoint, readSize } from '../browser/read-page-input.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import type { SomeRequests } from './handlers.ts';
import { webAddress } from './window-requests.ts';

const MAX_TASK_ID_CHARS = 200;
const INVALID_BINDING = '内嵌浏览器绑定参数无效。';

function readTaskId(value: unknown): string {
  const taskId = trimmedText(value);
  // A blank id and one longer than 200 characters fail with the same message.
  demand(taskId && taskId.length <= MAX_TASK_ID_CHARS, INVALID_BINDING);
  return taskId;
}

export function browserRequests(shell: Shell) {
  const { windows } = shell;
  const views = new BrowserViews(shell);
  function pageOf(sender: AppWindow, viewId: number) {
    const view = views.find(sender, viewId);
    demand(view, '该网页已关闭。');
    return view.page;
  }
  return {
    inspectAgentReach: () => inspectAgentReach(),
    openResearchPortal(_, address) {
      const url = webAddress(address, '仅允许打开 HTTP/HTTPS 学术资源。');
      demand(windows.mainWindow, 'Quillfen 主窗口尚未就绪。');
      // Nothing is loaded here: the main window is told to open the address, which webAddress has
      // already checked.
      windows.sendToMainWindow('controlledBrowserState', { taskId: '', url, title: '机构学术访问', action: 'open' });
    },

    bindControlledBrowser(sender, input) {
      const taskId = readTaskId(input?.taskId);
      // A missing input has already failed in readTaskId, so its fields can be read without a
      // guard from here on.
      demand(Number.isInteger(input.viewId) && input.viewId > 0, INVALID_BINDING);
      const view = views.find(sender, input.viewId);
      // The sender must be the main window, and the view must be its own and taken for this very
      // task. A view that isn't found fails as well.
      demand(sender === windows.mainWindow && view?.taskId === taskId, '仅允许 Quillfen 主窗口绑定自己的内嵌浏览器。');
      views.bind(view, taskId);
    },
    unbindControlledBrowser(sender, input) {
      const view = views.find(sender, input?.viewId);
      // Unbinds only while the view belongs to the named task, so a belated request can't release
      // another task's binding.
      if (view?.taskId === trimmedText(input?.taskId)) views.unbind(view);
    },

    // Leaving out taskId asks for a view without a task, whereas a taskId that is present but
    // unusable is an error.
    takeBrowserView: (sender, input) =>
      views.take(sender, input?.taskId === undefined ? undefined : readTaskId(input.taskId), input?.creates === true),
    releaseBrowserView: (sender, viewId) => views.release(sender, viewId),
    showBrowserView(sender, viewId, size) {
      const view = views.find(sender, viewId);
      if (view) views.show(view, size && readSize(size));
    },
    async loadInBrowserView(sender, viewId, address) {
      const url = webAddress(address, '仅允许打开 HTTP/HTTPS 链接。');
      // Looked up outside the try, so the error for a closed view reaches the caller.
      const page = pageOf(sender, viewId);
      try {
        await page.load(url);
      } catch (error) {
        // The page's own events tell of these, and an aborted load is no failure.
        if (!page.destroyed && !errorMessage(error).startsWith('net::')) throw error;
      }
    },
    async moveBrowserView(sender, viewId, move) {
      // An unknown move is dropped before the page is looked up, so it doesn't fail even when the
      // view is closed. Unreadable input is treated the same way below.
      if (isOneOf(PAGE_MOVES, move)) await pageOf(sender, viewId).move(move);
    },
    async sendBrowserInput(sender, viewId, value) {
      const input = readPageInput(value);
      if (input) await pageOf(sender, viewId).input(input, true);
    },
    probeBrowserView: (sender, viewId, point, focusesField) =>
      pageOf(sender, viewId).probe(readPoint(point), focusesField === true),
    // Only an explicit true accepts the dialog; a missing or malformed answer counts as a refusal.
    answerPageDialog: (sender, viewId, answer) =>
      pageOf(sender, viewId).dialogs.answer(answer?.dialogId, answer?.accept === true, asText(answer?.text)),
  } satisfies SomeRequests;
}
