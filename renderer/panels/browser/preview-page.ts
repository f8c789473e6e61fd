import type { PageMove } from '../../../contracts/browser.ts';
import { NO_PAGE, PanelPage } from './panel-page.ts';

/** Without the desktop, pages show in an inline frame, whose history the panel has to keep itself. */
export class PreviewPage extends PanelPage {
  /** Rises whenever the frame has to be built again. */
  loadCount = 0;

  private history: string[] = [];
  private index = -1;

  constructor(initialUrl: string) {
    super(NO_PAGE);
    if (initialUrl) this.open(initialUrl);
  }

  open(url: string): void {
    this.history = [...this.history.slice(0, this.index + 1), url];
    this.showEntry(this.index + 1);
  }

  move(move: PageMove): void {
    this.showEntry(this.index + { back: -1, reload: 0, forward: 1 }[move]);
  }

  noteLoaded(): void {
    this.setState({ ...this.state, loading: false });
  }

  private showEntry(index: number): void {
    const url = this.history[index];
    if (!url) return;
    this.index = index;
    this.loadCount += 1;
    this.setState({
      url,
      title: '',
      loading: true,
      canGoBack: index > 0,
      canGoForward: index < this.history.length - 1,
    });
  }
}
