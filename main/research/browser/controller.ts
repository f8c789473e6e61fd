import type { ControlledBrowserState } from '../../../contracts/browser.ts';
import { errorMessage } from '../../../contracts/errors.ts';
import { withinLimits } from '../../base/time-limit.ts';
import type { WebBrowser, WebPage } from '../../desktop/desktop.ts';
import type { NetworkOptions } from '../web/public-network.ts';
import { clickElement } from './clicking.ts';
import { openPage } from './opening.ts';
import { inspectPage } from './reading.ts';
import type { BrowserActionResult, BrowserCloseResult } from './records.ts';
import { BrowserSession, publicUrl } from './session.ts';
import { typeIntoField } from './typing.ts';

/** Gives each task one page, which the agent and the browser panel share. */
export class ResearchBrowserController {
  /** Receives every step of every task. */
  onState?: (state: ControlledBrowserState) => void;

  private readonly sessions = new Map<string, BrowserSession>();
  private readonly creations = new Map<string, Promise<BrowserSession>>();

  constructor(
    private readonly browser: Pick<WebBrowser, 'create'>,
    private readonly options: NetworkOptions = {},
  ) {}

  async open(taskId: string, address: string, signal?: AbortSignal): Promise<BrowserActionResult> {
    return withinLimits({ signal }, async (ended) => {
      const url = await publicUrl(address, this.options);
      const session = await this.record(taskId);
      session.isActive = true;
      ended.throwIfAborted();
      return this.act(taskId, 'open', () => openPage(session, url, ended));
    });
  }

  inspect(taskId: string): Promise<BrowserActionResult> {
    return this.act(taskId, 'inspect', inspectPage);
  }

  click(taskId: string, targetId: string): Promise<BrowserActionResult> {
    return this.act(taskId, 'click', (session) => clickElement(session, targetId));
  }

  type(taskId: string, targetId: string, text: string): Promise<BrowserActionResult> {
    return this.act(taskId, 'type', (session) => typeIntoField(session, targetId, text));
  }

  /** The page's current view as a PNG image. */
  async capture(taskId: string): Promise<Buffer> {
    return this.requireSession(taskId).page.capture();
  }

  /** A page that the panel shows stays for the user. */
  close(taskId: string): BrowserCloseResult {
    const session = this.sessions.get(taskId);
    const { url = '', title = '' } = session?.page ?? {};
    this.onState?.({ taskId, url, title, action: 'close', phase: 'closed', detail: '已结束当前受控浏览会话' });
    if (session) {
      session.isActive = false;
      session.cursor = undefined;
      if (!session.isBound) void session.page.close();
    }
    return { action: 'close', detail: '已关闭当前任务的受控研究浏览器。' };
  }

  /** Closes the page of every task that the test names; by default all. */
  async closeAll(isOver: (taskId: string) => boolean = () => true): Promise<void> {
    await Promise.all(
      [...this.sessions.values()].filter(({ taskId }) => isOver(taskId)).map(({ page }) => page.close()),
    );
  }

  // The panel's side

  findPage(taskId: string): WebPage | undefined {
    return this.sessions.get(taskId)?.page;
  }

  async ensurePage(taskId: string): Promise<WebPage> {
    return (await this.record(taskId)).page;
  }

  /** Whether the page has to outlive the panel that holds it. */
  isInSession(page: WebPage): boolean {
    return [...this.sessions.values()].some((session) => session.page === page && session.isActive);
  }

  /** The panel shows the task's page from now on. Nothing is loaded or closed. */
  bindVisible(taskId: string, page: WebPage): void {
    const session = this.sessions.get(taskId);
    if (session?.page !== page) throw new Error('无法绑定已关闭的内嵌浏览器。');
    if (session.isBound) return;
    session.isBound = true;
    session.isActive = true;
    session.publish('inspect', { phase: 'reading', detail: '已接管 Quillfen 右栏中的可见页面' });
  }

  unbindVisible(taskId: string, pageId: number): void {
    const session = this.sessions.get(taskId);
    if (session?.page.id === pageId) session.isBound = false;
  }

  /** The task's session; whoever comes while its page is being created gets the same one. */
  private async record(taskId: string): Promise<BrowserSession> {
    const known = this.sessions.get(taskId) ?? this.creations.get(taskId);
    if (known) return known;
    const creation = this.create(taskId).finally(() => this.creations.delete(taskId));
    this.creations.set(taskId, creation);
    return creation;
  }

  private async create(taskId: string): Promise<BrowserSession> {
    const session = new BrowserSession(taskId, await this.browser.create(), {
      ...this.options,
      onState: (state) => this.onState?.(state),
    });
    this.sessions.set(taskId, session);
    session.page.subscribe(({ kind }) => kind === 'closed' && this.sessions.delete(taskId));
    return session;
  }

  private requireSession(taskId: string): BrowserSession {
    const session = this.sessions.get(taskId);
    if (!session?.isActive) throw new Error('当前任务没有打开的受控浏览器页面。');
    return session;
  }

  /** A step that fails is over too: the panel would otherwise show the agent at work for ever. */
  private async act(
    taskId: string,
    action: BrowserActionResult['action'],
    step: (session: BrowserSession) => Promise<BrowserActionResult>,
  ): Promise<BrowserActionResult> {
    const session = this.requireSession(taskId);
    try {
      return await step(session);
    } catch (error) {
      session.publish(action, { phase: 'complete', detail: errorMessage(error) });
      throw error;
    }
  }
}
