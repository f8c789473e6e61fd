import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { findBrowser, WebBrowser } from '../desktop/desktop.ts';
import { type SiteRoute, startLocalSites } from './local-sites.ts';
import { temporaryFolder } from './temporary-folder.ts';

export const hasBrowser = findBrowser() !== undefined;

/** The real web browser on a fresh profile, with local sites as its internet. Both end with the test. */
export async function startTestBrowser(routes: Record<string, SiteRoute>) {
  const sites = await startLocalSites(routes);
  const folder = temporaryFolder();
  const profile = join(folder, 'profile');
  const browser = new WebBrowser({ executable: findBrowser() ?? '', profile, args: sites.webBrowserArgs });
  onTestFinished(() => browser.close());
  return { browser, sites, folder, profile };
}
