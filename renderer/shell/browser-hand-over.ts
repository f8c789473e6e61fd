import type { ControlledBrowserState } from '../../contracts/browser.ts';
import { asRecord, asText } from '../../contracts/values.ts';
import { announceBrowserAddress, BROWSER_OPEN_URL_KEY, OPEN_BROWSER_EVENT } from '../kit/kit.ts';
import type { Shell } from './shell.ts';
import { selectShownTaskId } from './state/selectors.ts';

/** Links, portals and the start of a visit ask for the browser. The agent's later steps leave a hidden tab hidden. */
function asksForBrowser({ taskId, phase }: { taskId?: unknown; phase?: unknown }): boolean {
  return !taskId || phase === 'opening';
}

export function relayBrowserState(shell: Shell, state: ControlledBrowserState): void {
  if (state.taskId && state.taskId !== selectShownTaskId(shell.store.get())) return;
  // Only a portal's address waits to be loaded; the agent's is loading already, in the page that the panel will show.
  if (!state.taskId) announceBrowserAddress(state);
  else window.dispatchEvent(new CustomEvent(OPEN_BROWSER_EVENT, { detail: state }));
}

function openInSystemBrowser(shell: Shell, url: string): void {
  localStorage.removeItem(BROWSER_OPEN_URL_KEY);
  void shell.attempt('打开链接失败', async () => {
    if (window.quillfen) await window.quillfen.openExternal(url);
    else window.open(url, '_blank', 'noopener,noreferrer');
  });
}

export function answerBrowserRequest(shell: Shell, event: Event): void {
  const detail = asRecord(event instanceof CustomEvent ? event.detail : undefined);
  if (!asksForBrowser(detail)) return;
  if (selectShownTaskId(shell.store.get())) {
    // What the user asks for from a page has to show; what the agent opens waits behind the page.
    if (!detail.taskId) shell.closePage();
    shell.bringBrowserForward();
  } else if (!detail.taskId) {
    openInSystemBrowser(shell, asText(detail.url));
  }
}
