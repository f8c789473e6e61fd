/*
 * Follows one page of the browser through the events of its DevTools session and drives it through
 * commands. The page's session serves scripts, reloads and dialogs; the browser's own session
 * serves bounds, focus and closing. Events keep the address, the execution contexts and the signal
 * of the present document up to date, and `describeSender` draws on the first two when a message
 * has to be judged. Each new main document aborts the old signal and gets a new one, so work tied
 * to a document can end with it.
 */
import { setMaxListeners } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { EditCommand } from '../../contracts/window.ts';
import { FILES_FUNCTION, RECEIVE_FUNCTION } from '../../contracts/wire.ts';
import type { DevToolsSession } from './devtools.ts';
import type { MessageSender } from './renderer-boundary.ts';

export type WindowState = Protocol.Browser.WindowState;
export type WindowBounds = Omit<Protocol.Browser.Bounds, 'windowState'> & { state?: WindowState };

/** A message ready to go out: written once, however many windows get it. */
export type Outgoing = () => string;

/** One window of the app browser. It counts as an app window from the moment it shows the application's page. */
export class AppWindow {
  address = '';
  isAppWindow = false;
  isClosed = false;
  zoomFactor = 1;
  /** The developer tools that are open on this window. */
  devToolsTargetId?: string;
  /**
   * Without a handler, or with any answer but `minimize`, the window closes.
   */
  onCloseRequest?: () => 'close' | 'minimize';
  onClosed?: () => void;
  onLoadStarted?: () => void;

  private readonly contexts = new Map<number, Protocol.Runtime.ExecutionContextDescription>();
  private isReloading = false;
  private documentLife = new AbortController();

  constructor(
    private readonly browser: DevToolsSession,
    readonly page: DevToolsSession,
    readonly targetId: string,
    private readonly pack: (event: string, payload: unknown) => Outgoing,
  ) {
    page.on('Runtime.executionContextCreated', ({ context }) => this.contexts.set(context.id, context));
    page.on('Runtime.executionContextDestroyed', ({ executionContextId }) => this.contexts.delete(executionContextId));
    page.on('Runtime.executionContextsCleared', () => this.contexts.clear());
    // The document stays the same here, so only the address changes and `documentEnded` doesn't
    // fire.
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === targetId) this.address = url;
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      this.address = frame.url;
      // The old signal fires before the new one is put in place, and `onLoadStarted` runs last, so
      // it already sees the new document's address and signal.
      this.documentLife.abort();
      this.documentLife = new AbortController();
      this.onLoadStarted?.();
    });
    // Events of inner frames leave the flag as it is: for them the right side is false here and
    // true in the line below, which `||=` and `&&=` turn into no change.
    page.on('Page.frameStartedNavigating', ({ frameId }) => (this.isReloading ||= frameId === targetId));
    page.on('Page.frameStoppedLoading', ({ frameId }) => (this.isReloading &&= frameId !== targetId));
    page.on('Page.domContentEventFired', () => this.prepareDocument());
    page.on('Page.javascriptDialogOpening', ({ type }) => type === 'beforeunload' && this.answerUnload());
    page.on('Inspector.targetCrashed', () => page.post('Page.reload'));
  }

  /** Fires when the present document is gone: whatever main holds for it can go too. */
  get documentEnded(): AbortSignal {
    // Many calls can wait on one signal, which would otherwise bring Node's warning about a
    // listener leak.
    setMaxListeners(0, this.documentLife.signal);
    return this.documentLife.signal;
  }

  noteClosed(): void {
    this.isClosed = true;
    this.documentLife.abort();
  }

  describeSender(contextId: number): MessageSender | undefined {
    const context = this.contexts.get(contextId);
    return (
      context && {
        isAppWindow: this.isAppWindow && !this.isClosed,
        isDefaultWorld: context.auxData?.isDefault === true,
        isMainFrame: context.auxData?.frameId === this.targetId,
        origin: context.origin,
        pageAddress: this.address,
      }
    );
  }

  send(event: string, payload: unknown): void {
    this.deliver(this.pack(event, payload));
  }

  /** The page parses the text itself: as a literal, a `__proto__` key would change an object's prototype. */
  deliver(message: Outgoing, contextId?: number): void {
    // Returns before `message` is called, so no parcel is held for a closed window.
    if (this.isClosed) return;
    // The optional call makes the message vanish in a document that hasn't defined the function.
    this.page.post('Runtime.evaluate', { contextId, expression: `globalThis.${RECEIVE_FUNCTION}?.(${message()})` });
  }

  async bounds(): Promise<WindowBounds> {
    const { windowState, ...box } = (await this.browser.send('Browser.getWindowForTarget', { targetId: this.targetId }))
      .bounds;
    return { ...box, state: windowState };
  }

  async state(): Promise<WindowState> {
    return (await this.bounds()).state ?? 'normal';
  }

  async set({ state = 'normal', ...box }: WindowBounds): Promise<void> {
    const { windowId, bounds } = await this.browser.send('Browser.getWindowForTarget', { targetId: this.targetId });
    const apply = (bounds: Protocol.Browser.Bounds) =>
      this.browser.send('Browser.setWindowBounds', { windowId, bounds });
    // The browser goes from one special state to another only through the normal one; minimising is the exception.
    const isDirect = bounds.windowState === 'normal' || (bounds.windowState === 'maximized' && state === 'minimized');
    // From `fullscreen` to `maximized` takes two calls, `normal` first; from `maximized` to
    // `minimized` takes one.
    if (!isDirect && bounds.windowState !== state) await apply({ windowState: 'normal' });
    // The protocol refuses a size or position together with a special state, so `box` counts only
    // for `normal`.
    await apply(state === 'normal' ? box : { windowState: state });
  }

  async focus(): Promise<void> {
    if ((await this.state()) === 'minimized') await this.set({ state: 'normal' });
    await this.browser.send('Target.activateTarget', { targetId: this.targetId });
  }

  async reload(): Promise<void> {
    // Set before the command, as the unload dialog may come before the event that announces the
    // navigation.
    this.isReloading = true;
    await this.page.send('Page.reload');
  }

  /** As the window's own close button does: `onCloseRequest` decides. */
  async close(): Promise<void> {
    if (this.onCloseRequest?.() === 'minimize') await this.set({ state: 'minimized' });
    else await this.browser.send('Target.closeTarget', { targetId: this.targetId });
  }

  async zoom(factor: number): Promise<void> {
    this.zoomFactor = factor;
    await this.run(`document.documentElement.style.zoom = ${factor}; dispatchEvent(new Event('resize'))`);
  }

  async edit(command: EditCommand): Promise<void> {
    const name = { 'select-all': 'selectAll', delete: 'deleteBackward' }[command as string] ?? command;
    await this.page.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [name] });
  }

  async toggleDevTools(): Promise<void> {
    const { targetInfos } = await this.browser.send('Target.getTargets');
    // The user may have closed the tools meanwhile, so the remembered id counts only if the target
    // still exists; otherwise new tools are opened.
    const open = targetInfos.find(({ targetId }) => targetId === this.devToolsTargetId);
    if (open) await this.browser.send('Target.closeTarget', { targetId: open.targetId });
    else this.devToolsTargetId = (await this.browser.send('Target.openDevTools', { targetId: this.targetId })).targetId;
  }

  /** The paths of the file objects that the bridge holds under a token; empty for those that aren't on disk. */
  async filePaths(token: string): Promise<string[]> {
    const files = `${FILES_FUNCTION}(${JSON.stringify(token)})`;
    const paths: string[] = [];
    // Ends at the first index that yields no object. A file without a path adds an empty text, so
    // the result keeps the order and positions of the files.
    for (let index = 0; ; index++) {
      const { objectId } = (await this.page.send('Runtime.evaluate', { expression: `${files}[${index}]` })).result;
      if (!objectId) return paths;
      paths.push(
        await this.page.send('DOM.getFileInfo', { objectId }).then(
          ({ path }) => path,
          () => '',
        ),
      );
      // Until released, the handle keeps the file object alive in the page.
      this.page.post('Runtime.releaseObject', { objectId });
    }
  }

  async run<T>(expression: string): Promise<T> {
    return (await this.page.send('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true })).result
      .value;
  }

  /** Without a user's gesture in the document, the browser would close the window without asking. */
  private prepareDocument(): void {
    // The `0` does nothing by itself; at normal zoom an expression is still needed to carry the
    // gesture.
    const zoom = this.zoomFactor === 1 ? '0' : `document.documentElement.style.zoom = ${this.zoomFactor}`;
    this.page.post('Runtime.evaluate', { expression: zoom, userGesture: true });
  }

  private answerUnload(): void {
    // While the main frame is navigating, `onCloseRequest` isn't asked at all, or a reload could
    // minimise the window.
    const shouldStay = !this.isReloading && this.onCloseRequest?.() === 'minimize';
    this.page.post('Page.handleJavaScriptDialog', { accept: !shouldStay });
    if (shouldStay) this.set({ state: 'minimized' }).catch((error) => console.error('Failed to minimise', error));
  }
}
