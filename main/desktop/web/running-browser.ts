import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import type { PageSize } from '../../../contracts/browser.ts';
import type { DevToolsSession } from '../devtools.ts';
import type { Browser } from '../launch-browser.ts';
import { type FileQuestions, FileTransfers } from './file-transfers.ts';
import { RequestPage } from './request-page.ts';
import { RequestPool } from './request-pool.ts';
import { WebPage } from './web-page.ts';

/** A window that has appeared and that nobody has claimed: a page opened it. */
interface NewWindow {
  session: DevToolsSession;
  openerId?: string;
  closingTimer: NodeJS.Timeout;
}

export const HIDDEN_PAGE_SIZE: PageSize = { width: 1_280, height: 900 };
/** A new window that has asked for no address by then is closed. */
const BLANK_WINDOW_TIMEOUT_MS = 10_000;
/** How long after the user's click a window may still be its outcome. */
const WINDOW_WISH_MS = 10_000;

/**
 * One life of the web browser's process. Every request for a document stops here first, on the browser's own session:
 * on a page's session those of new windows would slip past.
 */
export class RunningBrowser {
  readonly requests = new RequestPool(() => this.createRequestPage());

  private readonly root: DevToolsSession;
  private readonly transfers: FileTransfers;
  private readonly pages = new Map<string, WebPage>();
  private readonly requestPages = new Map<string, RequestPage>();
  private readonly newWindows = new Map<string, NewWindow>();

  constructor(
    readonly process: Browser,
    profile: string,
    questions: FileQuestions,
  ) {
    this.root = process.connection.root;
    this.transfers = new FileTransfers(this.root, join(profile, 'pending-downloads'), questions);
  }

  async start(): Promise<void> {
    const { root } = this;
    void this.process.exited.then(() => [...this.pages.keys()].forEach((targetId) => this.forget(targetId)));
    root.on('Target.attachedToTarget', (target) => this.noteWindow(target));
    root.on('Target.detachedFromTarget', ({ targetId = '' }) => this.forget(targetId));
    root.on('Fetch.requestPaused', (pause) => void this.route(pause));
    // The browser's own login box would be invisible and hold the page for ever.
    root.on('Fetch.authRequired', ({ requestId }) =>
      root.post('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response: 'CancelAuth' } }),
    );
    await Promise.all([
      root.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true }),
      root.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
      this.transfers.start((frameId) => this.pageOfFrame(frameId)),
    ]);
  }

  async createPage(id: number): Promise<WebPage> {
    const { targetId, session } = await this.createTarget();
    const page = new WebPage(id, targetId, session, this.root);
    this.pages.set(targetId, page);
    this.transfers.serveUploads(page, session);
    await page.prepare(HIDDEN_PAGE_SIZE);
    return page;
  }

  private async createRequestPage(): Promise<RequestPage> {
    const { targetId, session } = await this.createTarget();
    const page = new RequestPage(targetId, session, this.root);
    this.requestPages.set(targetId, page);
    await page.prepare();
    return page;
  }

  /** Only a page with a window of its own is drawn. The browser announces it before it answers. */
  private async createTarget(): Promise<{ targetId: string; session: DevToolsSession }> {
    const { targetId } = await this.root.send('Target.createTarget', { url: 'about:blank', newWindow: true });
    const window = this.newWindows.get(targetId);
    if (!window) throw new Error('无法打开浏览器页面。');
    clearTimeout(window.closingTimer);
    this.newWindows.delete(targetId);
    return { targetId, session: window.session };
  }

  private noteWindow({ sessionId, targetInfo: { targetId, openerId } }: Protocol.Target.AttachedToTargetEvent): void {
    const session = this.process.connection.session(sessionId);
    const closingTimer = setTimeout(
      () => this.root.post('Target.closeTarget', { targetId }),
      BLANK_WINDOW_TIMEOUT_MS,
    ).unref();
    this.newWindows.set(targetId, { session, openerId, closingTimer });
    session.post('Runtime.runIfWaitingForDebugger');
  }

  private forget(targetId: string): void {
    const requestPage = this.requestPages.get(targetId);
    if (requestPage) this.requests.forget(requestPage);
    this.pages.get(targetId)?.noteDestroyed();
    clearTimeout(this.newWindows.get(targetId)?.closingTimer);
    for (const known of [this.pages, this.requestPages, this.newWindows]) known.delete(targetId);
  }

  private pageOfFrame(frameId: string): WebPage | undefined {
    return [...this.pages.values()].find((page) => page.hasFrame(frameId));
  }

  /**
   * A link that is clicked with Ctrl opens a window without an opener. A script can feign such a click, so only the
   * user's own counts: the window would otherwise get into another page, and past its own page's guard.
   */
  private openerOf({ openerId }: NewWindow): WebPage | undefined {
    if (openerId) return this.pages.get(openerId);
    const [latest] = [...this.pages.values()]
      .filter(({ askedForWindowAt }) => performance.now() - askedForWindowAt < WINDOW_WISH_MS)
      .sort((a, b) => b.askedForWindowAt - a.askedForWindowAt);
    // One click brings one window.
    if (latest) latest.askedForWindowAt = Number.NEGATIVE_INFINITY;
    return latest;
  }

  private async route(pause: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, frameId } = pause;
    const requestPage = this.requestPages.get(frameId);
    if (requestPage) return requestPage.receive(pause);
    const refuse = () => this.root.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    const isWeb = /^https?:/.test(request.url);

    const window = this.newWindows.get(frameId);
    if (window) {
      refuse();
      this.root.post('Target.closeTarget', { targetId: frameId });
      if (isWeb) await this.openerOf(window)?.takeOver(request);
      return;
    }
    // No page announces the frames inside a foreign frame; they might belong to a guarded one.
    const page = this.pageOfFrame(frameId) ?? [...this.pages.values()].find(({ isGuarded }) => isGuarded);
    const admitted = page && isWeb ? await page.admit(pause) : { requestId };
    if (admitted) this.root.post('Fetch.continueRequest', admitted);
    else refuse();
  }
}
