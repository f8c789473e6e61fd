import { APP_ADDRESS } from '../../contracts/wire.ts';

export const UNTRUSTED_SENDER = '不受信的界面来源，已拒绝访问桌面功能。';

/** Whether an address is the application's own page. Query and fragment are free, so that it can link to a task. */
export function isTrustedRendererLocation(entryAddress: string, candidateAddress: string): boolean {
  if (!URL.canParse(entryAddress) || !URL.canParse(candidateAddress)) return false;
  const [entry, candidate] = [new URL(entryAddress), new URL(candidateAddress)];
  if (candidate.username || candidate.password || candidate.protocol !== entry.protocol) return false;
  return candidate.origin === entry.origin && candidate.pathname === entry.pathname;
}

/** What the browser says about the script world that sent a message. */
export interface MessageSender {
  isAppWindow: boolean;
  isDefaultWorld: boolean;
  isMainFrame: boolean;
  origin: string;
  pageAddress: string;
}

/** Applied to every message: nothing about a sender is remembered. */
export function isTrustedRendererIpcEvent(sender: MessageSender | undefined, entryAddress = APP_ADDRESS): boolean {
  if (!sender?.isAppWindow || !sender.isDefaultWorld || !sender.isMainFrame) return false;
  return sender.origin === new URL(entryAddress).origin && isTrustedRendererLocation(entryAddress, sender.pageAddress);
}
