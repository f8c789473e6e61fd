import type { BrowserView, BrowserViewEvent, PageSize } from '../../../contracts/browser.ts';
import type { AppWindow, WebPage } from '../../desktop/desktop.ts';
import type { Shell } from '../shell.ts';

interface View {
  id: number;
  window: AppWindow;
  page: WebPage;
  /** Present when the page is that task's. */
  taskId?: string;
  isBound: boolean;
  hide?: () => void;
  stopListening: () => void;
}

/** Which browser panel of which window holds which web page. A window reaches only its own views. */
export class BrowserViews {
  private readonly views = new Map<number, View>();
  private lastId = 0;

  constructor(private readonly shell: Pick<Shell, 'webBrowser' | 'researchBrowser' | 'windows'>) {}

  /** The main window gets the task's page when it names a task; everything else gets a page of its own. */
  async take(window: AppWindow, wantedTaskId: string | undefined, creates: boolean): Promise<BrowserView | undefined> {
    const { webBrowser, researchBrowser, windows } = this.shell;
    const taskId = window === windows.mainWindow ? wantedTaskId : undefined;
    const { documentEnded } = window;
    let page = taskId ? researchBrowser.findPage(taskId) : undefined;
    if (creates) page ??= await (taskId ? researchBrowser.ensurePage(taskId) : webBrowser.create());
    if (!page) return undefined;

    const id = ++this.lastId;
    const release = () => this.release(window, id);
    const unsubscribe = page.subscribe((event) => {
      window.send('browserView', { viewId: id, ...event } satisfies BrowserViewEvent);
      if (event.kind === 'closed') release();
    });
    documentEnded.addEventListener('abort', release);
    const stopListening = () => {
      unsubscribe();
      documentEnded.removeEventListener('abort', release);
    };
    this.views.set(id, { id, window, page, taskId, isBound: false, stopListening });
    if (documentEnded.aborted) release();
    return { viewId: id, isTaskPage: taskId !== undefined, status: page.status };
  }

  /** The page of a session outlives its panel; any other closes with its last one. */
  release(window: AppWindow, viewId: number): void {
    const view = this.find(window, viewId);
    if (!view) return;
    this.unbind(view);
    view.hide?.();
    view.stopListening();
    this.views.delete(viewId);
    const { page } = view;
    const isNeeded = this.viewsOf(page).length > 0 || this.shell.researchBrowser.isInSession(page);
    if (!isNeeded && !page.destroyed) void page.close();
  }

  find(window: AppWindow, viewId: number): View | undefined {
    const view = this.views.get(viewId);
    return view?.window === window ? view : undefined;
  }

  /** Without a size the view is hidden. The new look begins before the old one ends, so an open dialog stays. */
  show(view: View, size?: PageSize): void {
    const { id: viewId, window, page, hide } = view;
    view.hide =
      size &&
      page.show(size, (frame) =>
        window.send('browserView', { viewId, kind: 'frame', frame } satisfies BrowserViewEvent),
      );
    hide?.();
  }

  bind(view: View, taskId: string): void {
    this.shell.researchBrowser.bindVisible(taskId, view.page);
    view.isBound = true;
  }

  /** A docked and a tabbed panel may both show the task's page; it is hidden when the last of them lets go. */
  unbind(view: View): void {
    view.isBound = false;
    const isStillShown = this.viewsOf(view.page).some(({ isBound }) => isBound);
    if (view.taskId && !isStillShown) this.shell.researchBrowser.unbindVisible(view.taskId, view.page.id);
  }

  private viewsOf(page: WebPage): View[] {
    return [...this.views.values()].filter((view) => view.page === page);
  }
}
