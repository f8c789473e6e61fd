import { withinLimits } from '../../base/time-limit.ts';
import { type BrowserOptions, launchBrowser } from '../launch-browser.ts';
import { fetchWith } from './browser-fetch.ts';
import type { FileQuestions } from './file-transfers.ts';
import type { SingleRequest } from './request-page.ts';
import { HIDDEN_PAGE_SIZE, RunningBrowser } from './running-browser.ts';
import type { WebPage } from './web-page.ts';

/** What the web browser needs of the application's windows. */
export interface WebBrowserHost extends FileQuestions {
  deviceScaleFactor(): Promise<number>;
}

const WEB_FLAGS = [
  '--accept-lang=zh-CN,zh,en',
  `--window-size=${HIDDEN_PAGE_SIZE.width},${HIDDEN_PAGE_SIZE.height}`,
  '--deny-permission-prompts',
  '--disable-auto-reload',
];

const NO_WINDOWS: WebBrowserHost = {
  deviceScaleFactor: async () => 1,
  chooseSaveFile: async () => undefined,
  chooseFiles: async () => [],
};

/** The headless browser that holds the user's logins. It starts on first use, and again after its death. */
export class WebBrowser {
  host = NO_WINDOWS;

  private running?: Promise<RunningBrowser>;
  private lastPageId = 0;
  private isClosed = false;

  constructor(private readonly options: Omit<BrowserOptions, 'headless' | 'holdsLogins'>) {}

  async create(): Promise<WebPage> {
    return (await this.browser()).createPage(++this.lastPageId);
  }

  /** A request with all of the user's cookies, by the system's proxy. It keeps the caller's redirect mode. */
  fetch(url: string | URL, init?: RequestInit): Promise<Response> {
    const send = async (request: SingleRequest) =>
      (await withinLimits({ signal: request.signal }, () => this.browser())).requests.send(request);
    return fetchWith(send, url, init);
  }

  /** Settles once that many requests, by default a burst, can set out. A failed start is left to them to report. */
  async prepareRequests(signal?: AbortSignal, count?: number): Promise<void> {
    await withinLimits({ signal }, async () => (await this.browser()).requests.fill(count)).catch(() => undefined);
  }

  /** For good. The browser is asked to end, so that it writes its recent cookies. */
  async close(): Promise<void> {
    this.isClosed = true;
    // A start that failed has left nothing to close.
    const browser = await this.running?.catch(() => undefined);
    await browser?.process.close();
  }

  private async browser(): Promise<RunningBrowser> {
    if (this.isClosed) throw new Error('Quillfen 正在退出。');
    if (!this.running) {
      this.running = this.launch();
      const forget = () => (this.running = undefined);
      this.running.then(({ process }) => process.exited).then(forget, forget);
    }
    return this.running;
  }

  private async launch(): Promise<RunningBrowser> {
    const { profile, args = [] } = this.options;
    const scale = `--force-device-scale-factor=${await this.host.deviceScaleFactor()}`;
    const process = await launchBrowser({
      ...this.options,
      headless: true,
      holdsLogins: true,
      args: [...WEB_FLAGS, scale, ...args],
    });
    const browser = new RunningBrowser(process, profile, this.host);
    try {
      await browser.start();
      return browser;
    } catch (error) {
      await process.close();
      throw error;
    }
  }
}
