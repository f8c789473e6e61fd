import type { DesktopBridge } from '../../contracts/bridge.ts';
import { OPEN_BROWSER_EVENT, onWindowResize } from '../kit/kit.ts';
import { answerBrowserRequest, relayBrowserState } from './browser-hand-over.ts';
import { followPendingDeepLink } from './deep-links.ts';
import { handleCommandKey } from './keyboard-commands.ts';
import { createRunEventSync } from './run-events.ts';
import type { Shell } from './shell.ts';
import { findTask } from './state/selectors.ts';
import { keepStateStored } from './state/stored-state.ts';

type Release = () => void;

const WINDOW_FRAME_PX = 8;

function followMainProcess(shell: Shell, bridge: DesktopBridge): Release[] {
  const { get, set, subscribe } = shell.store;
  const runEvents = createRunEventSync(shell);
  bridge.listAutomations().then(shell.replaceAutomations, () => {
    // The list stays empty until the first change is pushed.
  });
  return [
    runEvents.stop,
    bridge.onAgentEvent(runEvents.fold),
    bridge.onAutomationEvent(shell.replaceAutomations),
    bridge.onSettingsEvent(shell.replaceSettings),
    bridge.onControlledBrowserState((state) => relayBrowserState(shell, state)),
    bridge.onNavigateToTask((taskId) => void shell.revealTask(taskId)),
    // The dialog opens by itself. A half-typed prompt must not land in the task that asks, and a change of task would
    // close the goal editor and the side chat over what is being written there.
    bridge.onApprovalRequested(({ taskId }) => {
      const { promptDraft, page, sideChatOpen } = get();
      if (promptDraft.trim() || page === 'goal' || sideChatOpen) return;
      shell.selectTask(findTask(get(), taskId)?.collaboration?.parentTaskId ?? taskId);
    }),
    // Before the links: asking for them also brings the refusals of those that came while the page was loading.
    bridge.onErrorBox((errorBox) => set({ errorBox })),
    subscribe(() => followPendingDeepLink(shell)),
    bridge.onDeepLink((pendingDeepLink) => set({ pendingDeepLink })),
  ];
}

/** Estimated from the window's size until the main process reports it. */
function followWindowSize({ store }: Shell): Release[] {
  let reported = false;
  const looksMaximized = () =>
    Boolean(document.fullscreenElement) ||
    (outerWidth >= screen.availWidth - WINDOW_FRAME_PX && outerHeight >= screen.availHeight - WINDOW_FRAME_PX);
  const estimate = () => {
    if (!reported) store.set({ maximized: looksMaximized() });
  };
  estimate();
  document.addEventListener('fullscreenchange', estimate);
  const stopReports = window.quillfen?.onWindowPresentation(({ maximized, fullscreen }) => {
    reported = true;
    store.set({ maximized: maximized || fullscreen });
  });
  return [
    onWindowResize(estimate),
    () => document.removeEventListener('fullscreenchange', estimate),
    () => stopReports?.(),
  ];
}

/** A file dropped where nothing takes it would be opened by the browser. */
function refuseStrayFiles(event: DragEvent): void {
  if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = 'none';
}

function followPageEvents(shell: Shell): Release {
  const listeners = new AbortController();
  const options = { signal: listeners.signal };
  window.addEventListener('keydown', (event) => handleCommandKey(shell, event), options);
  window.addEventListener(OPEN_BROWSER_EVENT, (event) => answerBrowserRequest(shell, event), options);
  window.addEventListener('dragover', refuseStrayFiles, options);
  return () => listeners.abort();
}

/** Ties the shell to the main process, the window and the page's storage. */
export function connectShell(shell: Shell): Release {
  const releases = [
    ...keepStateStored(shell.store),
    ...followWindowSize(shell),
    followPageEvents(shell),
    ...(window.quillfen ? followMainProcess(shell, window.quillfen) : []),
  ];
  return () => {
    for (const release of releases) release();
  };
}
