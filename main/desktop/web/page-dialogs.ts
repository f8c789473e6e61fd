import type { Protocol } from 'devtools-protocol';
import type { PageDialog } from '../../../contracts/browser.ts';
import type { DevToolsSession } from '../devtools.ts';

const MAX_MESSAGE_CHARS = 2_000;
/** A page that asks this often in a row, each time right after the last answer, is asking in a loop. */
const MAX_DIALOGS_IN_A_ROW = 5;
/** After this many, the script that asks is ended. */
const RUNAWAY_DIALOGS = 50;
const ROW_GAP_MS = 1_000;

/** An unanswered dialog freezes its page, so only somebody who watches the page is asked. */
export class PageDialogs {
  open?: PageDialog;

  private lastId = 0;
  private closedAt = Number.NEGATIVE_INFINITY;
  private rowLength = 0;

  constructor(
    private readonly page: DevToolsSession,
    private readonly isWatched: () => boolean,
    private readonly onChange: () => void,
  ) {
    page.on('Page.javascriptDialogOpening', (dialog) => this.receive(dialog));
    page.on('Page.javascriptDialogClosed', () => this.forget());
  }

  answer(dialogId: number, accept: boolean, promptText?: string): void {
    if (this.open?.id !== dialogId) return;
    this.page.post('Page.handleJavaScriptDialog', { accept, promptText });
    this.forget();
  }

  /** Alerts are accepted, questions declined, and leaving is allowed. */
  answerUnasked(): void {
    if (this.open) this.answer(this.open.id, this.open.type === 'alert' || this.open.type === 'beforeunload');
  }

  private receive({ type, url, message, defaultPrompt = '' }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    this.rowLength = performance.now() - this.closedAt < ROW_GAP_MS ? this.rowLength + 1 : 1;
    this.open = {
      id: ++this.lastId,
      type,
      host: URL.canParse(url) ? new URL(url).host : '',
      message: message.slice(0, MAX_MESSAGE_CHARS),
      defaultText: defaultPrompt.slice(0, MAX_MESSAGE_CHARS),
    };
    const isLoop = type !== 'beforeunload' && this.rowLength > MAX_DIALOGS_IN_A_ROW;
    if (this.rowLength % RUNAWAY_DIALOGS === 0) this.page.post('Runtime.terminateExecution');
    if (isLoop || !this.isWatched()) this.answerUnasked();
    else this.onChange();
  }

  private forget(): void {
    this.closedAt = performance.now();
    if (!this.open) return;
    this.open = undefined;
    this.onChange();
  }
}
