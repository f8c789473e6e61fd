import type { DevToolsSession } from '../devtools.ts';

const WORLD_NAME = 'quillfen';

/**
 * Turns the text of a `*.page.js` file into a writer of scripts: each calls one of the file's functions. The arguments
 * cross as JSON, never as code.
 */
export function pageScripts(source: string): (name: string, ...args: unknown[]) => string {
  const declarations = source.replace(/^export /gm, '');
  return (name, ...args) => `(() => { ${declarations}\nreturn ${name}(...${JSON.stringify(args)}); })()`;
}

/** Runs scripts in a world that shares the page's document but none of its variables, so a page can't forge answers. */
export class PageScripting {
  constructor(
    private readonly page: DevToolsSession,
    private readonly frameId: string,
  ) {}

  runInEveryDocument(source: string): Promise<unknown> {
    return this.page.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD_NAME });
  }

  /** Waits as long as the script does, or until its document is gone. */
  async evaluate<Result>(expression: string, userGesture = false): Promise<Result> {
    const world = await this.page.send('Page.createIsolatedWorld', { frameId: this.frameId, worldName: WORLD_NAME });
    const { result, exceptionDetails } = await this.page.send('Runtime.evaluate', {
      expression,
      contextId: world.executionContextId,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails)
      throw new Error(exceptionDetails.exception?.description?.split('\n')[0] ?? exceptionDetails.text);
    return result.value;
  }
}
