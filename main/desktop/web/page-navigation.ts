/*
 * Follows a page's address, loading state and history through DevTools events, and carries out the
 * moves its owner asks for. A commit marks the document as unready, and the end of parsing or of
 * loading marks it ready; `load` starts a navigation and polls for those two steps. History is
 * read anew after arrivals and stops, and the listener hears of the changes.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { PageMove, PageStatus } from '../../../contracts/browser.ts';
import { throwIfAborted, withinLimits } from '../../base/time-limit.ts';
import type { DevToolsSession } from '../devtools.ts';

const DOCUMENT_TIMEOUT_MS = 30_000;
const POLL_MS = 15;
const ABORTED_LOAD = 'net::ERR_ABORTED';

export const isSameDocument = (a: string, b = '') => a.split('#')[0] === b.split('#')[0];

interface NavigationListener {
  onChange: () => void;
  onDocument: () => void;
  onErrorPage: () => void;
}

/** Where a page is, and the moves that its owner asks for. */
export class PageNavigation {
  url = '';
  loading = false;
  history: Pick<PageStatus, 'canGoBack' | 'canGoForward'> = { canGoBack: false, canGoForward: false };
  /** Where the owner has sent the page, until it arrives or gives up. */
  requestedUrl?: string;

  /**
   * Set by `load` and `move` before they send, and used up by `claimsRequest`.
   */
  private ownUrl?: string;
  private isGone = false;
  private commits = 0;
  /**
   * True before the first commit, so a stop without a new document reports none.
   */
  private isDocumentReady = true;
  private isErrorPage = false;
  private documentTimer?: NodeJS.Timeout;

  constructor(
    private readonly page: DevToolsSession,
    mainFrameId: string,
    private readonly listener: NavigationListener,
  ) {
    const inMainFrame =
      <Event extends { frameId: string }>(act: (event: Event) => void) =>
      (event: Event) => {
        if (event.frameId !== mainFrameId) return;
        act(event);
        listener.onChange();
      };
    page.on(
      'Page.frameStartedLoading',
      inMainFrame(() => (this.loading = true)),
    );
    page.on(
      'Page.frameStoppedLoading',
      inMainFrame(() => this.noteStop()),
    );
    page.on(
      'Page.navigatedWithinDocument',
      inMainFrame(({ url }) => this.arriveAt(url)),
    );
    // Only the main frame has no `parentId`. The frame's id is nested in this event, so
    // `inMainFrame` doesn't fit.
    page.on('Page.frameNavigated', (event) => !event.frame.parentId && this.noteCommit(event));
    page.on('Page.domContentEventFired', () => this.noteDocument());
  }

  /** Resolves once the document is ready; its pictures may still be on their way. */
  async load(url: string, signal?: AbortSignal): Promise<void> {
    const timeout = { ms: DOCUMENT_TIMEOUT_MS, message: `网页在 ${DOCUMENT_TIMEOUT_MS / 1_000} 秒内没有完成加载。` };
    throwIfAborted(signal);
    // Read before navigating, since the commit may come in before the answer does.
    const commitsBefore = this.commits;
    this.requestedUrl = url;
    this.ownUrl = url;
    this.listener.onChange();
    await withinLimits({ signal, timeout }, async (ended) => {
      ended.addEventListener('abort', () => this.page.post('Page.stopLoading'));
      const { errorText, loaderId } = await this.page.send('Page.navigate', { url });
      // These navigations may bring no commit that would clear `requestedUrl`. Without `loaderId`
      // and error the page only moved within its document, say to `#part`, and is at `url`;
      // otherwise it stays where it was. If a later `load` has replaced `requestedUrl`, that one
      // is left alone.
      if ((errorText === ABORTED_LOAD || !loaderId) && this.requestedUrl === url)
        this.arriveAt(loaderId || errorText ? this.url : url);
      if (errorText) throw new Error(errorText);
      // The old document may still count as ready, so a new commit is needed too: from 3,
      // `commits` must reach 4. A page that is gone ends the wait without an error.
      const hasArrived = () => !loaderId || this.isGone || (this.commits > commitsBefore && this.isDocumentReady);
      while (!hasArrived()) await sleep(POLL_MS, undefined, { signal: ended });
    });
  }

  async move(move: PageMove): Promise<void> {
    const { entries, currentIndex } = await this.page.send('Page.getNavigationHistory');
    // At index 2, back takes entry 1, reload 2 and forward 3. Past either end there is no entry
    // and nothing happens.
    const entry = entries[currentIndex + { back: -1, reload: 0, forward: 1 }[move]];
    if (!entry || entry.url === 'about:blank') return;
    this.ownUrl = entry.url;
    if (move === 'reload') await this.page.send('Page.reload');
    else await this.page.send('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  /** Whether a request is the one that the owner has asked for. That holds once. */
  claimsRequest(url: string): boolean {
    const isOwn = isSameDocument(url, this.ownUrl);
    // Cleared on a mismatch too, so a later request of the page's own can't pass for the owner's.
    this.ownUrl = undefined;
    return isOwn;
  }

  end(): void {
    this.isGone = true;
    clearTimeout(this.documentTimer);
  }

  private arriveAt(url: string): void {
    this.url = url === 'about:blank' ? '' : url;
    this.requestedUrl = undefined;
    this.readHistory();
  }

  private noteCommit({ frame, type }: Protocol.Page.FrameNavigatedEvent): void {
    this.commits += 1;
    this.isDocumentReady = false;
    // An error page has an address of the browser's own, which nobody should see.
    this.arriveAt(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''));
    this.listener.onChange();
    // A document that never ends would fill the memory.
    clearTimeout(this.documentTimer);
    // `unref` keeps this timer from holding the process open.
    this.documentTimer = setTimeout(() => this.page.post('Page.stopLoading'), DOCUMENT_TIMEOUT_MS).unref();
    // Must be set before `noteDocument` runs, which reads it.
    this.isErrorPage = frame.unreachableUrl !== undefined;
    // A restored document was parsed long ago and fires no DOM content event again.
    if (type === 'BackForwardCacheRestore') this.noteDocument();
  }

  private noteDocument(): void {
    // DOM content and the end of loading both lead here; only the first after a commit is
    // reported.
    if (this.isDocumentReady) return;
    this.isDocumentReady = true;
    clearTimeout(this.documentTimer);
    if (this.isErrorPage) this.listener.onErrorPage();
    this.listener.onDocument();
  }

  private noteStop(): void {
    this.loading = false;
    // Covers a document that was stopped before its DOM content event, for which `load` would
    // otherwise go on waiting.
    this.noteDocument();
    this.readHistory();
  }

  private readHistory(): void {
    const note = ({ entries, currentIndex }: Protocol.Page.GetNavigationHistoryResponse) => {
      // The blank entry a page starts with counts as no page: at index 1 of blank and one site,
      // `canGoBack` is false. At index 0 the missing entry gives the same.
      const canGoBack = (entries[currentIndex - 1]?.url ?? 'about:blank') !== 'about:blank';
      this.history = { canGoBack, canGoForward: currentIndex < entries.length - 1 };
      this.listener.onChange();
    };
    // The browser refuses between two documents; the next event asks again.
    this.page.send('Page.getNavigationHistory').then(note, () => undefined);
  }
}
