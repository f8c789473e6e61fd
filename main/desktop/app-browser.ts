/*
 * Starts the browser, answers the requests it intercepts, wraps each attached page in an
 * `AppWindow` and carries messages between these windows and main. Until `start` has a browser,
 * opening a window fails. A new window reaches `adopt` as an attached target and is judged by
 * `admit` at its first real address, which also settles the promise given out by `openAddress`. A
 * page's message comes through the binding to `receive`, which tests the sender, runs the handler
 * or listener of the channel and delivers a packed reply to requests. Texts too long to evaluate
 * go out as parcels held by the page server.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { errorMessage } from '../../contracts/errors.ts';
import { asRecord, asText, parseJson } from '../../contracts/values.ts';
import {
  APP_ADDRESS,
  BRIDGE_CHANNELS,
  type DesktopNotification,
  type MainMessage,
  SEND_BINDING,
} from '../../contracts/wire.ts';
import { JsonText } from '../base/json-text.ts';
import { AppWindow, type Outgoing } from './app-window.ts';
import { EventSeries, type Revision } from './event-series.ts';
import { type Browser, type BrowserOptions, launchBrowser, profileFlags } from './launch-browser.ts';
import { PageServer } from './page-server.ts';
import { isTrustedRendererIpcEvent, isTrustedRendererLocation, UNTRUSTED_SENDER } from './renderer-boundary.ts';

export interface AppBrowserOptions extends BrowserOptions {
  pageFolder: string;
}

export interface WindowSize {
  width: number;
  height: number;
}

/**
 * `never[]` lets each handler declare its own parameter types; nothing checks them here, so a
 * handler must test what the page sent.
 */
type Handler = (sender: AppWindow, ...args: never[]) => unknown;

const APP_FLAGS = ['--hide-crash-restore-bubble', '--class=quillfen'];
const PERMISSIONS = ['clipboard-read', 'clipboard-write', 'notifications'];
const MAX_ARGUMENTS = 4;
const MAX_EVALUATED_CHARACTERS = 1_000_000;
const MAX_CLICKABLE_NOTIFICATIONS = 100;
const OPEN_TIMEOUT_MS = 30_000;
/** A window that a page opened and that has shown nothing of ours by then is closed. */
const BLANK_WINDOW_TIMEOUT_MS = 5_000;
/** A browser that is shutting down closes its windows first; they weren't closed by the user. */
const SHUTDOWN_GRACE_MS = 300;

/** The browser that shows the application's own page, and the only way from that page into main. */
export class AppBrowser {
  /** Called for every window that has come to show the application's page; `opener` is the window that opened it. */
  onAppWindow?: (window: AppWindow, opener?: AppWindow) => void;
  /** Called when the browser has ended without being asked to; its windows are gone without their `onClosed`. */
  onDied?: () => void;

  private browser?: Browser;
  private preload = '';
  private readonly server: PageServer;
  private readonly series = new EventSeries((message) => this.pack(message));
  private readonly windows = new Map<string, AppWindow>();
  private readonly handlers = new Map<string, Handler>();
  private readonly listeners = new Map<string, Handler>();
  /**
   * Requests for a window that has not shown itself yet. `admit` takes the first with the same
   * address, so two requests for one address are met in order.
   */
  private readonly opening: { address: string; resolve: (window: AppWindow) => void }[] = [];
  private readonly notificationClicks = new Map<string, () => void>();

  constructor(private readonly options: AppBrowserOptions) {
    this.server = new PageServer(options.pageFolder);
    this.handle(BRIDGE_CHANNELS.filePaths, (sender, token: unknown) => sender.filePaths(asText(token)));
    this.on(BRIDGE_CHANNELS.notificationClicked, (_, id: unknown) => this.notificationClicks.get(asText(id))?.());
  }

  get isHeadless(): boolean {
    return this.options.headless;
  }

  get pid(): number | undefined {
    return this.browser?.pid;
  }

  get appWindows(): AppWindow[] {
    return [...this.windows.values()].filter((window) => window.isAppWindow);
  }

  /** Interception stands before the first window opens, or the page would race it. */
  async start(): Promise<void> {
    const [browser, script] = await Promise.all([
      launchBrowser({ ...this.options, args: [...APP_FLAGS, ...(this.options.args ?? [])] }),
      readFile(join(this.options.pageFolder, 'preload.js'), 'utf8'),
    ]);
    this.browser = browser;
    // The braces keep the script's `const` and `let` names out of the page's global scope, and the
    // line break before the last brace keeps a closing line comment from swallowing it.
    this.preload = `{ const QUILLFEN_PLATFORM = ${JSON.stringify(process.platform)};\n${script}\n}`;
    void browser.exited.then(() => this.noteExit(browser));

    const { root } = browser.connection;
    // These listeners stand before the commands below are sent, or a target attached at once would
    // go unnoticed and stay paused.
    root.on('Fetch.requestPaused', (request) => void this.serve(browser, request));
    root.on('Target.attachedToTarget', (target) => this.adopt(browser, target));
    root.on('Target.detachedFromTarget', ({ sessionId }) => void this.noteClosed(browser, sessionId));
    const origin = new URL(APP_ADDRESS).origin;
    // Requests below the application's address are intercepted whatever their type, and documents
    // from everywhere, so a navigation elsewhere is answered by `serve` too. New pages wait paused
    // until `adopt` lets them run.
    await Promise.all([
      root.send('Fetch.enable', { patterns: [{ urlPattern: `${APP_ADDRESS}*` }, { resourceType: 'Document' }] }),
      root.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
      ...PERMISSIONS.map((name) =>
        root.send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' }),
      ),
    ]);
  }

  async close(): Promise<void> {
    const { browser } = this;
    // Cleared first, so that `noteExit` sees a different browser and doesn't report the end
    // through `onDied`.
    this.browser = undefined;
    // A window that still had this could answer its unload dialog with minimising and stay open.
    for (const window of this.windows.values()) window.onCloseRequest = undefined;
    await browser?.close();
  }

  open(size: WindowSize): Promise<AppWindow> {
    return this.openAddress(APP_ADDRESS, size);
  }

  /** Opens a window that shows a document of main's and has no bridge. */
  openDocument(html: string, size: WindowSize): Promise<AppWindow> {
    return this.openAddress(this.server.holdDocument(html), size);
  }

  /** Registers the handler of a request, behind the trust test. */
  handle(channel: string, handler: Handler): void {
    this.handlers.set(channel, handler);
  }

  /** Registers the listener of a one-way message, behind the trust test. */
  on(channel: string, listener: Handler): void {
    this.listeners.set(channel, listener);
  }

  broadcast(event: string, payload: unknown, revision?: Revision): void {
    const windows = this.appWindows;
    // The series is told even when no window is open, so that it replaces or forgets its previous
    // payload.
    if (revision) return this.series.send(windows, event, payload, revision);
    if (windows.length === 0) return;
    const message = this.pack({ kind: 'event', name: event, payload });
    for (const window of windows) window.deliver(message);
  }

  notify(window: AppWindow, notification: DesktopNotification, onClick: () => void): void {
    const id = randomUUID();
    this.notificationClicks.set(id, onClick);
    // A map keeps the order of insertion, so the first key is the oldest. With 100 held, the next
    // one makes 101 and the first is dropped; its click then does nothing.
    const [oldest] = this.notificationClicks.keys();
    if (oldest && this.notificationClicks.size > MAX_CLICKABLE_NOTIFICATIONS) this.notificationClicks.delete(oldest);
    window.deliver(this.pack({ kind: 'notification', id, notification }));
  }

  private pack(message: MainMessage): Outgoing {
    return this.packText(JSON.stringify(message));
  }

  private packAnswer(id: number, value: unknown): Outgoing {
    if (!(value instanceof JsonText)) return this.pack({ kind: 'answer', id, value });
    const head = Buffer.from(`{"kind":"answer","id":${JSON.stringify(id)},"value":`);
    const chunks = [head, ...value.chunks, Buffer.from('}')];
    // Counts bytes, not characters: 400,000 Chinese characters of three bytes make 1,200,000 and
    // go as a parcel. Whatever stays within the limit in bytes does so in characters too, so
    // `packText` then takes its short way.
    const isLarge = chunks.reduce((sum, { length }) => sum + length, 0) > MAX_EVALUATED_CHARACTERS;
    return isLarge ? this.packParcel(chunks, 'utf-8') : this.packText(Buffer.concat(chunks).toString());
  }

  private packText(text: string): Outgoing {
    if (text.length <= MAX_EVALUATED_CHARACTERS) {
      // The second `JSON.stringify` turns the JSON text into a string literal for the evaluated
      // expression. It is made once and shared by every window that gets the message.
      const literal = JSON.stringify(text);
      return () => literal;
    }
    // Mostly Chinese text is shorter in UTF-16, and both sides convert it in half the time.
    const encoding = Buffer.byteLength(text) > 2 * text.length ? 'utf-16le' : 'utf-8';
    return this.packParcel([Buffer.from(text, encoding)], encoding);
  }

  private packParcel(chunks: Buffer[], encoding: 'utf-8' | 'utf-16le'): Outgoing {
    // Runs once for each window that takes the message, so each gets a parcel of its own.
    return () => this.pack({ kind: 'parcel', parts: this.server.holdParcel(chunks), encoding })();
  }

  private async openAddress(address: string, size: WindowSize): Promise<AppWindow> {
    const { browser } = this;
    if (!browser) throw new Error('Quillfen 主窗口尚未就绪。');
    const { executable, profile, headless } = this.options;
    let timer: NodeJS.Timeout | undefined;
    const opened = new Promise<AppWindow>((resolve, reject) => {
      // Has no effect once the window has opened, because a settled promise ignores it; the
      // browser's later end changes nothing here.
      const fail = () => reject(new Error('无法打开 Quillfen 窗口。'));
      // Entered before the browser is asked, so `admit` finds the request however soon the window
      // appears.
      this.opening.push({ address, resolve });
      timer = setTimeout(fail, OPEN_TIMEOUT_MS);
      void browser.exited.then(fail);
      if (headless)
        return browser.connection.root.post('Target.createTarget', { url: address, newWindow: true, ...size });
      // Only the command line opens a window without tabs and address bar. This start hands over and exits.
      const flags = [...profileFlags(profile), `--app=${address}`, `--window-size=${size.width},${size.height}`];
      spawn(executable, flags, { stdio: 'ignore' }).once('error', fail);
    });
    return opened.finally(() => clearTimeout(timer));
  }

  private async serve({ connection }: Browser, request: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const answer = await this.server.answer(request);
    connection.root.post('Fetch.fulfillRequest', { requestId: request.requestId, ...answer });
    const window = [...this.windows.values()].find(({ targetId }) => targetId === request.frameId);
    // After a 204 the browser keeps the document it has. A window on the application's page thus
    // stays as it was, while one elsewhere, such as a new one whose address is still empty, is
    // closed.
    const isForeignWindow = answer.responseCode === 204 && window && !window.address.startsWith(APP_ADDRESS);
    if (isForeignWindow) connection.root.post('Target.closeTarget', { targetId: window.targetId });
  }

  /** Every new window starts paused, so the bridge is in place before its first script. */
  private adopt({ connection }: Browser, { sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent): void {
    const { targetId, openerId } = targetInfo;
    const page = connection.session(sessionId);
    const window = new AppWindow(connection.root, page, targetId, (name, payload) =>
      this.pack({ kind: 'event', name, payload }),
    );
    this.windows.set(sessionId, window);

    const discard = () => connection.root.post('Target.closeTarget', { targetId });
    // Only windows opened by a page need this; those that main asked for have the timeout in
    // `openAddress`. `unref` keeps the timer from holding the process open.
    const blankTimer = openerId ? setTimeout(discard, BLANK_WINDOW_TIMEOUT_MS).unref() : undefined;
    let isAdmitted = false;
    const admit = (address: string) => {
      // Judged once, at the first address that says something. A blank page may still navigate, so
      // it is left undecided.
      if (isAdmitted || !address || address === 'about:blank' || address.startsWith('devtools:')) return;
      isAdmitted = true;
      clearTimeout(blankTimer);
      window.address = address;
      if (!this.admit(window, openerId)) discard();
    };
    // The window's own listener was registered first, so its address and document signal are
    // already renewed when this runs.
    page.on('Page.frameNavigated', ({ frame }) => !frame.parentId && admit(frame.url));
    page.on('Runtime.bindingCalled', (call) => void this.receive(window, call));

    // Not awaited one by one: a paused target answers some of these only once it runs.
    page.post('Page.enable');
    page.post('Runtime.enable');
    page.post('Runtime.addBinding', { name: SEND_BINDING });
    page.post('Page.addScriptToEvaluateOnNewDocument', { source: this.preload, runImmediately: true });
    // Sent last, since it ends the pause: the binding and the preload script have to be asked for
    // before the page's scripts run.
    page.post('Runtime.runIfWaitingForDebugger');
    // A document that was there before the session began announces no navigation.
    page.send('Page.getFrameTree').then(({ frameTree }) => admit(frameTree.frame.url), discard);
  }

  /** Whether the window shows something that main asked for, or the application's page. */
  private admit(window: AppWindow, openerId?: string): boolean {
    // A window opened by a page never answers a request of main's, even with the same address.
    const index = openerId ? -1 : this.opening.findIndex(({ address }) => address === window.address);
    // Resolving only schedules the waiting caller, so `isAppWindow` is set and `onAppWindow` has
    // run by the time the caller gets its window.
    if (index !== -1) this.opening.splice(index, 1)[0]?.resolve(window);
    const opener = this.appWindows.find(({ targetId }) => targetId === openerId);
    const isFromOwnPage = !openerId || (opener !== undefined && isTrustedRendererLocation(APP_ADDRESS, opener.address));
    window.isAppWindow = isFromOwnPage && isTrustedRendererLocation(APP_ADDRESS, window.address);
    if (window.isAppWindow) this.onAppWindow?.(window, opener);
    return window.isAppWindow || index !== -1;
  }

  private async receive(
    window: AppWindow,
    { payload, executionContextId }: Protocol.Runtime.BindingCalledEvent,
  ): Promise<void> {
    const { id, channel, args } = asRecord(parseJson(payload));
    const isTrusted = isTrustedRendererIpcEvent(window.describeSender(executionContextId));
    // The length written last overrides one sent by the page. With only key 0 present, the handler
    // gets that value and three times undefined.
    const call = (handler: Handler) =>
      handler(window, ...(Array.from({ ...asRecord(args), length: MAX_ARGUMENTS }) as never[]));

    // A message without a numeric id expects no answer, so its failure is only logged, and one
    // that is untrusted or has no listener is dropped.
    if (typeof id !== 'number') {
      const listener = isTrusted ? this.listeners.get(asText(channel)) : undefined;
      try {
        if (listener) await call(listener);
      } catch (error) {
        console.error('Failed to act on a page message', error);
      }
      return;
    }
    // Taken before the handler runs: the getter would later return the signal of whichever
    // document is there by then.
    const { documentEnded } = window;
    let reply: Outgoing;
    try {
      if (!isTrusted) throw new Error(UNTRUSTED_SENDER);
      const handler = this.handlers.get(asText(channel));
      if (!handler) throw new Error(`桌面功能不可用：${asText(channel)}`);
      // Packing is inside the `try`, so a value that `JSON.stringify` refuses, such as a cycle,
      // reaches the page as a failure instead of leaving its call open.
      reply = this.packAnswer(id, await call(handler));
    } catch (error) {
      reply = this.pack({ kind: 'failure', id, message: errorMessage(error) });
    }
    // After a crash the next document counts its contexts and its calls from the start again.
    if (!documentEnded.aborted) window.deliver(reply, executionContextId);
  }

  private async noteClosed(browser: Browser, sessionId: string): Promise<void> {
    const window = this.windows.get(sessionId);
    if (!window) return;
    this.windows.delete(sessionId);
    window.noteClosed();
    await sleep(SHUTDOWN_GRACE_MS);
    const isAlive = await browser.connection.root.send('Browser.getVersion').then(
      () => true,
      () => false,
    );
    if (isAlive) window.onClosed?.();
  }

  private noteExit(browser: Browser): void {
    for (const window of this.windows.values()) window.noteClosed();
    this.windows.clear();
    this.opening.length = 0;
    // Differs after `close`, or when another start has replaced the browser.
    if (this.browser !== browser) return;
    this.browser = undefined;
    this.onDied?.();
  }
}
