/*
 * Builds one web browser and hands it to both the research engine and the browser controller, so
 * they work with the same profile. It also gives out two ways to fetch: one through that browser
 * and one without it. A `Network` replaces the host lookup, the plain fetch and the browser's
 * arguments.
 */
import { join } from 'node:path';
import { type BrowserOptions, WebBrowser } from '../../desktop/desktop.ts';
import { ResearchBrowserController } from '../../research/research-browser.ts';
import { type HostLookup, WebResearchEngine } from '../../research/web-research.ts';

/** Stands in for the internet, in tests. */
export interface Network {
  lookup: HostLookup;
  fetch: (url: string | URL, init?: RequestInit) => Promise<Response>;
  webBrowserArgs: string[];
}

interface WebServiceOptions {
  folders: { userData: string };
  browser: Pick<BrowserOptions, 'executable'>;
  network?: Network;
}

/** The web browser and the engines on top of it. Nothing starts before its first use. */
export function buildWebServices({ folders, browser, network }: WebServiceOptions) {
  const webBrowser = new WebBrowser({
    executable: browser.executable,
    profile: join(folders.userData, 'web-browser'),
    args: network?.webBrowserArgs,
  });
  // Wrapped in a function so that `fetch` is called as a method of the browser and keeps its
  // `this`.
  const institutionalFetch: Network['fetch'] = (url, init) => webBrowser.fetch(url, init);
  // Without a `Network` this is the global `fetch`.
  const plainFetch: Network['fetch'] = network?.fetch ?? fetch;
  const lookup = network?.lookup;
  return {
    webBrowser,
    institutionalFetch,
    plainFetch,
    webResearch: new WebResearchEngine({
      fetch: institutionalFetch,
      startClient: (signal) => webBrowser.prepareRequests(signal, 1),
      redirectFallbackFetch: plainFetch,
      lookup,
    }),
    researchBrowser: new ResearchBrowserController(webBrowser, { lookup }),
  };
}
