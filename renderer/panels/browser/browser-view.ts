/*
 * Keeps a browser panel's state in step with one page held by the main process. Requests go out
 * over the bridge; the events that come back replace the state, and `setState` tells the
 * listeners. Whatever needs a view goes through `take`, which reuses the held one or asks the
 * bridge for one. `connect` has to come first, since a view that arrives while disconnected is
 * released again.
 */
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { BrowserViewEvent, PageMove } from '../../../contracts/browser.ts';
import { failureText } from '../../kit/kit.ts';
import { isSameAddress } from './addresses.ts';
import { NO_PAGE, PanelPage } from './panel-page.ts';

export interface BrowserViewOptions {
  /** Given by a panel that shares the page of that task's agent. */
  taskId?: string;
  initialUrl: string;
  onToast: (text: string, tone?: 'failure') => void;
}

const LOAD_FAILED = '网页加载失败';

/** A page of the main process's web browser. It is taken when it is first needed, so an empty panel starts nothing. */
export class BrowserViewPage extends PanelPage {
  private isConnected = false;
  /** Empty once the panel has had a page. */
  private rememberedUrl: string;
  private taking: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly bridge: DesktopBridge,
    private readonly options: BrowserViewOptions,
  ) {
    super({ ...NO_PAGE, url: options.initialUrl });
    this.rememberedUrl = options.initialUrl;
  }

  override connect(): () => void {
    this.isConnected = true;
    const unsubscribe = this.bridge.onBrowserView((event) => this.receive(event));
    return () => {
      this.isConnected = false;
      unsubscribe();
      // Only the view is dropped. The address stays in the state, so a later `move` without a view
      // can open it again.
      const { view, ...status } = this.state;
      if (view) void this.bridge.releaseBrowserView(view.viewId);
      this.setState(status);
    };
  }

  override resume(): void {
    if (this.state.view) return;
    this.attempt(async () => {
      // Taking a page empties `rememberedUrl`, so the address is opened below only when there was
      // no page to catch up with.
      await this.take(false);
      if (this.rememberedUrl) this.open(this.rememberedUrl);
    });
  }

  override offer(url: string): void {
    this.rememberedUrl = '';
    this.attempt(async () => {
      // `take` may have just replaced the state with the status of an existing page, so the
      // comparison has to come after it.
      if (!(await this.take(false)) || !isSameAddress(url, this.state.url)) this.open(url);
    });
  }

  open(url: string): void {
    this.rememberedUrl = '';
    // With no view yet, the address shows as loading at once, before the bridge has answered.
    if (!this.state.view) this.setState({ ...NO_PAGE, url, loading: true });
    this.attempt(async () => {
      const viewId = await this.take(true);
      if (viewId) await this.bridge.loadInBrowserView(viewId, url);
    });
  }

  move(move: PageMove): void {
    const { view, url } = this.state;
    if (view) this.attempt(() => this.bridge.moveBrowserView(view.viewId, move));
    else this.open(url);
  }

  /** One request at a time, or a link and the agent arriving together would take two views. */
  private take(creates: boolean): Promise<number | undefined> {
    // The check for a held view runs inside the queue, so a second caller finds the view that the
    // first one stored instead of asking for another.
    const taken = this.taking.then(async () => {
      const { taskId } = this.options;
      if (this.state.view || !(creates || taskId)) return this.state.view?.viewId;
      const answer = await this.bridge.takeBrowserView({ taskId, creates });
      if (!answer) return undefined;
      const { status, ...view } = answer;
      // The panel was let go during the request. The cleanup in `connect` saw no view then, so
      // this one must be released here.
      if (!this.isConnected) return this.bridge.releaseBrowserView(view.viewId).then(() => undefined);
      this.rememberedUrl = '';
      // A page without an address of its own leaves the present status standing, such as the
      // loading one set by `open`.
      this.setState({ ...(status.url ? status : this.state), view });
      return view.viewId;
    });
    // `allSettled` does not reject, so one failed request cannot block those queued after it.
    this.taking = Promise.allSettled([taken]);
    return taken;
  }

  private attempt(work: () => Promise<void>): void {
    work().catch((error: unknown) => {
      this.setState({ ...this.state, loading: false });
      this.options.onToast(`${LOAD_FAILED}：${failureText(error, '未知原因')}`, 'failure');
    });
  }

  private receive(event: BrowserViewEvent): void {
    const { view } = this.state;
    const { onToast } = this.options;
    if (event.viewId !== view?.viewId) return;
    // The status carries no view, so the held one is put back; without it, later events would no
    // longer match.
    if (event.kind === 'status') this.setState({ ...event.status, view });
    if (event.kind === 'closed') this.setState(NO_PAGE);
    if (event.kind === 'notice') onToast(event.text, event.isFailure ? 'failure' : undefined);
    if (event.kind === 'copied') {
      navigator.clipboard
        .writeText(event.text)
        .catch((error: unknown) => onToast(`无法使用剪贴板：${failureText(error, '未知原因')}`, 'failure'));
    }
    if (event.kind === 'load-failed')
      onToast(event.description ? `${LOAD_FAILED}：${event.description}` : LOAD_FAILED, 'failure');
  }
}
