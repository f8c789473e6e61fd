import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type {
  PageEvent,
  PageFrame,
  PageInput,
  PageMove,
  PagePoint,
  PageProbe,
  PageSize,
  PageStatus,
} from '../../../contracts/browser.ts';
import { withinLimits } from '../../base/time-limit.ts';
import type { DevToolsSession } from '../devtools.ts';
import { PageCopies } from './page-copies.ts';
import { PageDialogs } from './page-dialogs.ts';
import { asksForWindow, dispatchInput } from './page-input.ts';
import { isSameDocument, PageNavigation } from './page-navigation.ts';
import { PageScripting, pageScripts } from './page-scripting.ts';
import { Screencast } from './screencast.ts';
import scriptSource from './web-page.page.js?raw';

/** Says whether a page may go to an address. */
export type NavigationGuard = (url: string) => Promise<boolean>;

const ANSWER_TIMEOUT_MS = 10_000;
const LEAVING_TIMEOUT = { ms: 3_000, message: 'the page is busy' };
const MAX_TITLE_CHARS = 1_000;
const TITLE_PAUSE_MS = 100;

const script = pageScripts(scriptSource);

/** One page of the web browser. The user's panel and the agent work on the same object; showing it reloads nothing. */
export class WebPage {
  title = '';
  destroyed = false;
  /** When the user last clicked or pressed Enter with a key such as Ctrl held, by `performance.now`. */
  askedForWindowAt = Number.NEGATIVE_INFINITY;
  readonly dialogs: PageDialogs;

  private readonly navigation: PageNavigation;
  private readonly scripting: PageScripting;
  private readonly screencast: Screencast;
  private readonly copies: PageCopies;
  private readonly listeners = new Set<(event: PageEvent) => void>();
  private readonly frameIds = new Set<string>();
  private allow?: NavigationGuard;
  private takenOver?: Protocol.Network.Request;
  private pendingInput: Promise<unknown> = Promise.resolve();
  private onExpectedCrash?: () => void;
  private titleWatch = 0;
  private publishedStatus = '';

  constructor(
    readonly id: number,
    readonly targetId: string,
    private readonly page: DevToolsSession,
    private readonly browser: DevToolsSession,
  ) {
    const onChange = () => this.publishStatus();
    this.scripting = new PageScripting(page, targetId);
    this.screencast = new Screencast(page);
    this.copies = new PageCopies(page, this.scripting, (text) => this.emit({ kind: 'copied', text }));
    this.dialogs = new PageDialogs(page, () => this.isShown, onChange);
    this.navigation = new PageNavigation(page, targetId, {
      onChange,
      onDocument: () => {
        void this.watchTitle();
        void this.copies.watch();
        this.screencast.renew();
      },
      onErrorPage: () => void this.reportErrorPage(),
    });
    page.on('Page.frameAttached', ({ frameId }) => this.frameIds.add(frameId));
    page.on('Page.frameDetached', ({ frameId, reason }) => reason === 'remove' && this.frameIds.delete(frameId));
    page.on('Inspector.targetCrashed', () => this.noteCrash());
  }

  async prepare(size: PageSize): Promise<void> {
    await Promise.all([
      this.page.send('Page.enable'),
      this.page.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      this.page.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      this.page.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 0, mobile: false }),
      this.scripting.runInEveryDocument(script('prepareDocument')),
      this.copies.prepare(),
    ]);
  }

  get url(): string {
    return this.navigation.url;
  }

  get loading(): boolean {
    return this.navigation.loading;
  }

  get isShown(): boolean {
    return this.screencast.isRunning;
  }

  get isGuarded(): boolean {
    return this.allow !== undefined;
  }

  get status(): PageStatus {
    const { url, requestedUrl, loading, history } = this.navigation;
    const whereabouts = requestedUrl
      ? { url: requestedUrl, title: '', loading: true }
      : { url, title: this.title, loading };
    return { ...whereabouts, ...history, dialog: this.dialogs.open };
  }

  /** Returns the function that ends the subscription. */
  subscribe(listener: (event: PageEvent) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Resolves once the document is ready. The address itself is the caller's to check; its redirects pass the guard. */
  async load(url: string, signal?: AbortSignal): Promise<void> {
    await this.freeForLeaving();
    return this.navigation.load(url, signal);
  }

  async move(move: PageMove): Promise<void> {
    await this.freeForLeaving();
    return this.navigation.move(move);
  }

  /** Runs a script with the rights of a user's gesture. */
  run<Result>(expression: string): Promise<Result> {
    return this.withinPatience(() => this.scripting.evaluate<Result>(expression, true));
  }

  probe(point: PagePoint, focusesField: boolean): Promise<PageProbe> {
    return this.withinPatience(() => this.scripting.evaluate(script('probe', point, focusesField)));
  }

  /** Presses and keys arrive in order. Nothing waits for a movement, or the pointer would trail behind the hand. */
  input(input: PageInput, isByUser = false): Promise<void> {
    this.copies.noteInput(input, isByUser);
    const sent = this.pendingInput.then(() => this.withinPatience(() => dispatchInput(this.page, input)));
    if (input.kind === 'move' || input.kind === 'wheel') return sent;
    if (asksForWindow(input)) this.askedForWindowAt = performance.now();
    this.pendingInput = Promise.allSettled([sent]);
    return sent;
  }

  async capture(): Promise<Buffer> {
    const { data } = await this.withinPatience(() => this.page.send('Page.captureScreenshot', { format: 'png' }));
    return Buffer.from(data, 'base64');
  }

  /** From now on navigations, redirects and new windows need the guard's consent. */
  guard(allow: NavigationGuard): void {
    this.allow = allow;
  }

  /** Returns the function that hides the page again. */
  show(size: PageSize, onFrame: (frame: PageFrame) => void): () => void {
    const stop = this.screencast.add({ size, onFrame });
    return () => {
      stop();
      if (!this.isShown) this.dialogs.answerUnasked();
    };
  }

  async close(): Promise<void> {
    this.noteDestroyed();
    // It fails only when the page is gone already.
    await this.browser.send('Target.closeTarget', { targetId: this.targetId }).catch(() => undefined);
  }

  // What follows is called by the browser that owns the page.

  hasFrame(frameId: string): boolean {
    return frameId === this.targetId || this.frameIds.has(frameId);
  }

  emit(event: PageEvent): void {
    for (const listener of this.listeners) listener(event);
  }

  noteDestroyed(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.navigation.end();
    this.emit({ kind: 'closed' });
    this.listeners.clear();
  }

  /** How a request for a document goes on; nothing when it is refused. */
  async admit({
    requestId,
    request,
    frameId,
    redirectedRequestId,
  }: Protocol.Fetch.RequestPausedEvent): Promise<Protocol.Fetch.ContinueRequestRequest | undefined> {
    const startsNavigation = frameId === this.targetId && !redirectedRequestId;
    const original = startsNavigation && isSameDocument(request.url, this.takenOver?.url) ? this.takenOver : undefined;
    if (startsNavigation) this.takenOver = undefined;
    const isRequested = startsNavigation && this.navigation.claimsRequest(request.url);
    if (!isRequested && !(await this.mayGoTo(request.url))) return undefined;
    if (!original?.hasPostData) return { requestId };
    const body = Buffer.concat((original.postDataEntries ?? []).map(({ bytes = '' }) => Buffer.from(bytes, 'base64')));
    const headers = Object.entries(original.headers).map(([name, value]) => ({ name, value }));
    return { requestId, method: original.method, postData: body.toString('base64'), headers };
  }

  /** Goes where a new window wanted to go, with its method and body. The page itself sets out, so cookies travel as they would have. */
  async takeOver(request: Protocol.Network.Request): Promise<void> {
    if (!(await this.mayGoTo(request.url))) return;
    this.takenOver = request;
    // The script's document may be gone before it has answered.
    await this.run(script('goTo', request.url + (request.urlFragment ?? ''))).catch(() => undefined);
  }

  private async mayGoTo(url: string): Promise<boolean> {
    return this.allow?.(url) ?? true;
  }

  /**
   * The next document of the same site needs the process of this one. A process that is stuck in a script or in its
   * dialogs is ended, and the navigation gets a fresh one.
   */
  private async freeForLeaving(): Promise<void> {
    if (this.loading) this.page.post('Page.stopLoading');
    this.dialogs.answerUnasked();
    const isInTime = (work: () => Promise<unknown>) =>
      withinLimits({ timeout: LEAVING_TIMEOUT }, work).then(
        () => true,
        () => false,
      );
    if (await isInTime(() => this.page.send('Runtime.evaluate', { expression: '0' }))) return;
    const ended = new Promise<void>((resolve) => (this.onExpectedCrash = resolve));
    this.page.post('Page.crash');
    await isInTime(() => ended);
    this.dialogs.answerUnasked();
  }

  /** A page that doesn't answer is stuck in a script of its own, unless it waits for the user. */
  private async withinPatience<Result>(work: () => Promise<Result>): Promise<Result> {
    const timeout = { ms: ANSWER_TIMEOUT_MS, message: `页面在 ${ANSWER_TIMEOUT_MS / 1_000} 秒内没有响应。` };
    try {
      return await withinLimits({ timeout }, (ended) => {
        ended.addEventListener('abort', () => this.dialogs.open ?? this.page.post('Runtime.terminateExecution'));
        return work();
      });
    } catch (error) {
      throw this.dialogs.open ? new Error('页面弹出了对话框，正在等待用户在内嵌浏览器中回答。') : error;
    }
  }

  private noteCrash(): void {
    const { onExpectedCrash } = this;
    this.onExpectedCrash = undefined;
    if (onExpectedCrash) return onExpectedCrash();
    this.emit({ kind: 'load-failed', description: '页面已崩溃' });
    void this.close();
  }

  private async watchTitle(): Promise<void> {
    const watch = ++this.titleWatch;
    for (let known: string | null = null; ; await sleep(TITLE_PAUSE_MS)) {
      // The watch ends with its document, and the next document starts its own.
      known = await this.scripting.evaluate<string>(script('nextTitle', known)).catch(() => null);
      if (known === null || watch !== this.titleWatch) return;
      this.title = known.slice(0, MAX_TITLE_CHARS);
      this.publishStatus();
    }
  }

  private async reportErrorPage(): Promise<void> {
    const description = await this.scripting.evaluate<string>(script('errorCodeShown')).catch(() => '');
    this.emit({ kind: 'load-failed', description });
  }

  private publishStatus(): void {
    const { status } = this;
    const text = JSON.stringify(status);
    if (text === this.publishedStatus) return;
    this.publishedStatus = text;
    this.emit({ kind: 'status', status });
  }
}
