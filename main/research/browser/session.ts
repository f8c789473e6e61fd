import type { ControlledBrowserState, PagePoint } from '../../../contracts/browser.ts';
import { pageScripts, type WebPage } from '../../desktop/desktop.ts';
import { assertPublicUrl, isLocalAddress, type NetworkOptions, type NetworkPolicy } from '../web/public-network.ts';
import scriptSource from './elements.page.js?raw';

interface SessionOptions extends NetworkOptions {
  onState: (state: ControlledBrowserState) => void;
}

type StateDetails = Partial<Omit<ControlledBrowserState, 'taskId' | 'action'>>;

const BROWSER_POLICY: NetworkPolicy = {
  isPrivate: (address) => isLocalAddress(address.toLowerCase().replace(/^\[|\]$/g, '')),
  refusals: {
    scheme: '受控浏览器仅允许 HTTP/HTTPS 网页。',
    privateHost: '受控浏览器拒绝本机或私有网络地址。',
    privateTarget: '受控浏览器目标解析到私有或不可用网络地址。',
  },
};

const script = pageScripts(scriptSource);

export function publicUrl(url: string, options: NetworkOptions): Promise<URL> {
  return assertPublicUrl(url, options, BROWSER_POLICY);
}

/** A task's one page, with what the agent's work on it has to remember. */
export class BrowserSession {
  /** False while the page is the user's alone: before its first use, and after the agent has closed its browsing. */
  isActive = false;
  /** The main window's panel shows the page, so the agent works on it with real input. */
  isBound = false;
  /** The number of readings so far. It never starts again, so an old mark can't pass for a new one. */
  sequence = 0;
  cursor?: PagePoint;
  /** Why the guard last kept the page from going somewhere. */
  refusal?: unknown;

  constructor(
    readonly taskId: string,
    readonly page: WebPage,
    readonly options: SessionOptions,
  ) {
    page.guard(async (url) => {
      try {
        await publicUrl(url, options);
        return true;
      } catch (error) {
        this.refusal = error;
        return false;
      }
    });
  }

  /** Calls a function of `elements.page.js` inside the page. */
  call<Result>(name: string, ...args: unknown[]): Promise<Result> {
    return this.page.run(script(name, ...args));
  }

  publish(action: ControlledBrowserState['action'], details: StateDetails): void {
    this.options.onState({ taskId: this.taskId, url: this.page.url, title: this.page.title, action, ...details });
  }
}
