import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { PageInput, PagePoint, PageProbe } from '../../../contracts/browser.ts';
import type { EditCommand } from '../../../contracts/window.ts';

/** What the user's hands do to a web page. The web browser has a clipboard of its own, so copies cross through here. */
export class BrowserViewInput {
  constructor(
    private readonly bridge: DesktopBridge,
    private readonly viewId: number,
  ) {}

  /** A page that is closing or stuck takes no input, as in any browser. */
  send(input: PageInput): void {
    this.bridge.sendBrowserInput(this.viewId, input).catch(() => undefined);
  }

  /** Nothing while the page is between two documents. */
  probe(point: PagePoint, focusesField = false): Promise<PageProbe | undefined> {
    return this.bridge.probeBrowserView(this.viewId, point, focusesField).catch(() => undefined);
  }

  async edit(command: EditCommand): Promise<void> {
    if (command === 'copy' || command === 'cut') {
      const selection = (await this.probe({ x: 0, y: 0 }))?.selection;
      if (!selection) return;
      await navigator.clipboard.writeText(selection);
      if (command === 'cut') await this.edit('delete');
    } else if (command === 'paste') {
      this.send({ kind: 'text', text: await navigator.clipboard.readText() });
    } else {
      const edits = { undo: 'undo', redo: 'redo', delete: 'deleteBackward', 'select-all': 'selectAll' } as const;
      this.send({ kind: 'edit', command: edits[command] });
    }
  }
}
