import { useEffect, useState } from 'react';
import type { ControlledBrowserState } from '../../../contracts/browser.ts';
import { BROWSER_OPEN_URL_KEY, OPEN_BROWSER_EVENT } from '../../kit/kit.ts';
import { isWebAddress } from './addresses.ts';
import type { PanelPage } from './panel-page.ts';

/** How long the end of a step stays in view. */
const LINGER_MS = 1_800;

function takeWaitingAddress(): string {
  const url = localStorage.getItem(BROWSER_OPEN_URL_KEY)?.trim() ?? '';
  localStorage.removeItem(BROWSER_OPEN_URL_KEY);
  return url;
}

/**
 * Opens the addresses that links and portals hand over, and gives the step that the task's agent is at. The agent's
 * steps load nothing: they happen in the very page that the panel shows.
 */
export function useAgentHandOver(
  page: PanelPage,
  taskId: string,
  isArmed: boolean,
): ControlledBrowserState | undefined {
  const [step, setStep] = useState<ControlledBrowserState>();

  useEffect(() => {
    if (!isArmed) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const openWaitingAddress = () => {
      const url = takeWaitingAddress();
      if (isWebAddress(url)) page.offer(url);
    };
    const follow = (state: ControlledBrowserState) => {
      clearTimeout(timer);
      setStep(state.phase === 'closed' ? undefined : state);
      if (state.phase === 'complete' || state.phase === 'reading')
        timer = setTimeout(() => setStep(undefined), LINGER_MS);
      if (state.phase === 'closed') takeWaitingAddress();
      else page.resume();
    };
    const receive = (event: Event) => {
      const state: ControlledBrowserState | null = event instanceof CustomEvent ? event.detail : null;
      if (!state?.taskId) openWaitingAddress();
      else if (state.taskId === taskId) follow(state);
    };
    openWaitingAddress();
    window.addEventListener(OPEN_BROWSER_EVENT, receive);
    return () => {
      window.removeEventListener(OPEN_BROWSER_EVENT, receive);
      clearTimeout(timer);
      setStep(undefined);
    };
  }, [page, taskId, isArmed]);

  return step;
}
