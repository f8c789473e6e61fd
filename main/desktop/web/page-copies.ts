import type { PageInput } from '../../../contracts/browser.ts';
import type { DevToolsSession } from '../devtools.ts';
import scriptSource from './copied-text.page.js?raw';
import { type PageScripting, pageScripts } from './page-scripting.ts';

/** For as long after a click or key a browser lets a page copy. */
const USER_ACT_MS = 5_000;

const script = pageScripts(scriptSource);

/** What a page copies upon the user's own act. Its browser's clipboard is not the one that the user's programs see. */
export class PageCopies {
  private userActedAt = Number.NEGATIVE_INFINITY;
  private watches = 0;

  constructor(
    private readonly page: DevToolsSession,
    private readonly scripting: PageScripting,
    private readonly onCopy: (text: string) => void,
  ) {}

  prepare(): Promise<unknown> {
    return this.page.send('Page.addScriptToEvaluateOnNewDocument', { source: script('reportCopies') });
  }

  /** From the agent's first movement on, what is copied is its doing. */
  noteInput({ kind }: PageInput, isByUser: boolean): void {
    if (!isByUser) this.userActedAt = Number.NEGATIVE_INFINITY;
    else if (kind !== 'move' && kind !== 'wheel') this.userActedAt = performance.now();
  }

  /** For one document. The next starts a watch of its own. */
  async watch(): Promise<void> {
    const watch = ++this.watches;
    while (watch === this.watches) {
      const text = await this.scripting.evaluate<unknown>(script('nextCopy')).catch(() => undefined);
      if (text === undefined) return;
      const isUsers = performance.now() - this.userActedAt < USER_ACT_MS;
      if (isUsers && typeof text === 'string' && text) this.onCopy(text);
    }
  }
}
