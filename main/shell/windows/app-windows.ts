/*
 * Opens, places and focuses the application's windows and brings the browser behind them back when
 * it dies. Browser events come in through handlers that the constructor sets. Openings and
 * restarts under way are kept as promises, so overlapping calls join one opening, and focusing the
 * main window waits for a restart. beginQuit() must come before the windows are closed for good;
 * otherwise a close request may only minimize, and the browser's end is taken for a death and
 * answered with a new start.
 */
import type { Events } from '../../../contracts/bridge.ts';
import type { WindowCloseBehavior } from '../../../contracts/settings.ts';
import { BRIDGE_CHANNELS, type DesktopNotification } from '../../../contracts/wire.ts';
import { appVersion } from '../../base/app-version.ts';
import type { AppBrowser, AppWindow, Revision, WindowSize } from '../../desktop/desktop.ts';
import { unwaited } from '../unwaited.ts';
import { ABOUT_WINDOW_SIZE, aboutWindowHtml, loadIconDataUrl } from './about-window.ts';
import {
  FULL_WINDOW_SIZE,
  initialWindowSize,
  MIN_WINDOW_SIZE,
  shouldMinimizeWindowOnClose,
} from './window-behavior.ts';

const POPUP_OFFSET = 24;
/** A browser that keeps dying is given up: more deaths than this within the period end the application. */
const MAX_BROWSER_DEATHS = 10;
const BROWSER_DEATH_PERIOD_MS = 10_000;
/**
 * Evaluated in the page. The parentheses make it an object literal; without them the braces would
 * open a block.
 */
const WORK_AREA =
  '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })';

async function centre(window: AppWindow, sizeFor: (workArea: WindowSize) => WindowSize): Promise<void> {
  const area = await window.run<WindowSize & { left: number; top: number }>(WORK_AREA);
  const { width, height } = sizeFor(area);
  // In an area 1,920 wide, a window of 1,200 gets a margin of 360. A window larger than the area
  // gets 0 and begins at its edge rather than outside it.
  const margin = (room: number) => Math.max(0, Math.round(room / 2));
  await window.set({
    width,
    height,
    left: area.left + margin(area.width - width),
    top: area.top + margin(area.height - height),
  });
}

async function placeBeside(window: AppWindow, opener: AppWindow): Promise<void> {
  const { left = 0, top = 0, width = 0, height = 0 } = await opener.bounds();
  // An opener at 100, 50 that measures 700 by 900 puts the popup at 124, 74 with 760 by 900:
  // shifted so that both can be seen, and raised to the minimum width.
  await window.set({
    left: left + POPUP_OFFSET,
    top: top + POPUP_OFFSET,
    width: Math.max(MIN_WINDOW_SIZE.width, width),
    height: Math.max(MIN_WINDOW_SIZE.height, height),
  });
  await window.focus();
}

async function sendPresentation(window: AppWindow): Promise<void> {
  // When the state can't be read, the page is told that the window is neither maximized nor
  // fullscreen.
  const state = await window.state().catch(() => undefined);
  const presentation: Events['windowPresentation'] = {
    maximized: state === 'maximized',
    fullscreen: state === 'fullscreen',
  };
  window.send('windowPresentation', presentation);
}

/** The main window, the windows that its page opened, and the about window. */
export class AppWindows {
  closeBehavior: () => WindowCloseBehavior = () => 'minimize';
  onAllClosed?: () => void;
  onMainPageLoading?: () => void;

  private main?: AppWindow;
  private opening?: Promise<AppWindow>;
  private about?: Promise<AppWindow>;
  private restart?: Promise<void>;
  /**
   * Times from performance.now(), so a change of the system clock doesn't affect the counting.
   */
  private deaths: number[] = [];
  private isQuitting = false;

  constructor(private readonly browser: AppBrowser) {
    browser.onAppWindow = (window, opener) => this.registerAppWindow(window, opener);
    browser.onDied = () => unwaited('Failed to reopen the window', this.reopenAfterDeath());
    browser.on(BRIDGE_CHANNELS.resized, sendPresentation);
  }

  get mainWindow(): AppWindow | undefined {
    // The field keeps pointing to a closed window, so other methods should ask this getter
    // instead.
    return this.main?.isClosed ? undefined : this.main;
  }

  get browserPid(): number | undefined {
    return this.browser.pid;
  }

  broadcast<Name extends keyof Events>(event: Name, payload: Events[Name], revision?: Revision): void {
    this.browser.broadcast(event, payload, revision);
  }

  /** Dropped while there is no main window. */
  sendToMainWindow<Name extends keyof Events>(event: Name, payload: Events[Name]): void {
    this.mainWindow?.send(event, payload);
  }

  /** Brings the main window back, and opens one when none is left. */
  async focusMainWindow(): Promise<void> {
    // No window can open before the browser has started again; if that start fails, this call
    // rejects too.
    await this.restart;
    if (this.mainWindow) return this.mainWindow.focus();
    // Calls that overlap share one opening. It's cleared on failure too, so that the next call can
    // try again.
    this.opening ??= this.createWindow().finally(() => (this.opening = undefined));
    await this.opening;
  }

  /** Shows a system notification whose click leads to the task, or without one just to the window. */
  notifyAboutTask(taskId: string | undefined, notification: DesktopNotification, afterClick?: () => void): void {
    // A notification is sent through a window, any one if the main window is gone; with no window
    // at all it's dropped.
    const window = this.mainWindow ?? this.browser.appWindows[0];
    const showTask = async () => {
      // Opening the window has to come first, since a message sent without a main window is lost.
      await this.focusMainWindow();
      if (taskId) this.sendToMainWindow('navigateToTask', taskId);
      afterClick?.();
    };
    if (window) this.browser.notify(window, notification, () => unwaited('Failed to show a task', showTask()));
  }

  async showAboutWindow(): Promise<void> {
    const { about } = this;
    const open = await about?.catch(() => undefined);
    // Another call may have begun an opening during the wait. Of two calls that both found none,
    // the first to resume opens the window, and the second sees the changed field, starts over and
    // focuses it.
    if (this.about !== about) return this.showAboutWindow();
    if (open && !open.isClosed) return open.focus();
    this.about = loadIconDataUrl().then((iconDataUrl) =>
      this.browser.openDocument(aboutWindowHtml({ version: appVersion, iconDataUrl }), ABOUT_WINDOW_SIZE),
    );
    await centre(await this.about, () => ABOUT_WINDOW_SIZE);
  }

  beginQuit(): void {
    this.isQuitting = true;
  }

  closeBrowser(): Promise<void> {
    return this.browser.close();
  }

  private async createWindow(): Promise<AppWindow> {
    this.onMainPageLoading?.();
    const window = await this.browser.open(FULL_WINDOW_SIZE);
    this.main = window;
    window.onLoadStarted = () => this.onMainPageLoading?.();
    // The setting is read at each close request, so a change applies without reopening the window.
    window.onCloseRequest = () =>
      shouldMinimizeWindowOnClose(this.closeBehavior(), this.isQuitting) ? 'minimize' : 'close';
    // Placing isn't awaited, so a failure there doesn't fail the opening.
    if (!this.browser.isHeadless) unwaited('Failed to place the window', centre(window, initialWindowSize));
    return window;
  }

  private registerAppWindow(window: AppWindow, opener?: AppWindow): void {
    // A newly loaded page doesn't know the window's state yet, so it's sent after every load.
    window.page.on('Page.loadEventFired', () => void sendPresentation(window));
    // An opening under way counts as a window, so closing the last one just then doesn't end the
    // application.
    window.onClosed = () => {
      // On macOS an application lives on without windows.
      if (this.browser.appWindows.length === 0 && !this.opening && process.platform !== 'darwin') this.onAllClosed?.();
    };
    if (opener) unwaited('Failed to place a window', placeBeside(window, opener));
  }

  private async reopenAfterDeath(): Promise<void> {
    if (this.isQuitting) return;
    const now = performance.now();
    // Deaths older than the period are forgotten. Ten within 10 seconds still lead to a restart;
    // the eleventh gives up.
    this.deaths = [...this.deaths.filter((time) => now - time < BROWSER_DEATH_PERIOD_MS), now];
    if (this.deaths.length > MAX_BROWSER_DEATHS) return this.onAllClosed?.();
    // A start that this death cut short has failed; it must be over before the next one begins.
    const earlier = Promise.allSettled([this.restart, this.opening]);
    const restart = earlier.then(() => this.browser.start());
    // Stored before focusMainWindow(), which waits for it. If a later death has put another
    // restart here by the end, the decision to give up is left to that one.
    this.restart = restart;
    try {
      await this.focusMainWindow();
    } finally {
      // Living on without a browser would also keep every later start out.
      if (this.restart === restart && this.browser.pid === undefined) this.onAllClosed?.();
    }
  }
}
