import type { BrowserView, PageMove, PageStatus } from '../../../contracts/browser.ts';
import { isSameAddress } from './addresses.ts';

export interface PanelPageState extends PageStatus {
  /** The main process's page, once the panel holds one. */
  view?: Omit<BrowserView, 'status'>;
}

export const NO_PAGE: PanelPageState = { url: '', title: '', loading: false, canGoBack: false, canGoForward: false };

/** The page behind a browser panel, as a store that React can subscribe to. */
export abstract class PanelPage {
  private readonly listeners = new Set<() => void>();

  constructor(protected state: PanelPageState) {}

  readonly getState = () => this.state;

  readonly subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /** Returns the function that lets go of the page. */
  connect(): () => void {
    return () => undefined;
  }

  /** Catches up with a page that exists already, or else opens the address that the tab remembers. */
  resume(): void {}

  /** Opens an address unless it is open. */
  offer(url: string): void {
    if (!isSameAddress(url, this.state.url)) this.open(url);
  }

  abstract open(url: string): void;
  abstract move(move: PageMove): void;

  protected setState(state: PanelPageState): void {
    this.state = state;
    for (const listener of this.listeners) listener();
  }
}
