import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { vi } from 'vitest';
import { APP_ADDRESS } from '../../contracts/wire.ts';

/** Opens a debugging port beside the pipe, in tests only. */
export const DEBUGGING_FLAG = '--remote-debugging-port=0';
export const PATIENCE = { timeout: 30_000, interval: 25 };

/** Attaches to the application's page in the browser that runs on a profile. */
export function attachToPage(profile: string): Promise<{ browser: Browser; page: Page }> {
  return vi.waitFor(async () => {
    const [port] = (await readFile(join(profile, 'DevToolsActivePort'), 'utf8')).split('\n');
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 10_000 });
    const context = browser.contexts()[0];
    const page = context?.pages().find((candidate) => candidate.url().startsWith(APP_ADDRESS));
    if (!context || !page) {
      await browser.close();
      throw new Error('The window is not open yet.');
    }
    // With a listener, playwright leaves the question before closing to main.
    context.on('dialog', () => undefined);
    context.setDefaultTimeout(PATIENCE.timeout);
    await page.waitForFunction(() => 'quillfen' in window && document.readyState !== 'loading');
    return { browser, page };
  }, PATIENCE);
}

/** The process id of a browser. */
export async function browserPid(browser: Browser): Promise<number> {
  const { processInfo } = await (await browser.newBrowserCDPSession()).send('SystemInfo.getProcessInfo');
  return processInfo.find(({ type }) => type === 'browser')?.id ?? Number.NaN;
}

/** The process ids of a browser's page processes. */
export async function rendererPids(browser: Browser): Promise<number[]> {
  const { processInfo } = await (await browser.newBrowserCDPSession()).send('SystemInfo.getProcessInfo');
  return processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
}
