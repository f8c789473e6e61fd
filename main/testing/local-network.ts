// Makes every public host name lead to one server on loopback, for the guard, the plain client and the web browser.

export const PUBLIC_TEST_ADDRESS = '93.184.216.34';
/** The address that a request through `fetch` was meant for. */
export const MEANT_URL_HEADER = 'x-meant-url';

/** Names that begin with "intranet." resolve to a private address; names that end in ".invalid" don't resolve. */
export async function testLookup(host: string): Promise<string[]> {
  if (host.startsWith('[') || host.endsWith('.invalid')) throw new Error(`getaddrinfo ENOTFOUND ${host}`);
  return host.startsWith('intranet.') ? [PUBLIC_TEST_ADDRESS, '10.0.0.5'] : [PUBLIC_TEST_ADDRESS];
}

export function localNetwork(port: number) {
  return {
    lookup: testLookup,
    fetch(this: void, url: string | URL, init?: RequestInit): Promise<Response> {
      const headers = new Headers(init?.headers);
      headers.set(MEANT_URL_HEADER, new URL(url).href);
      return fetch(`http://127.0.0.1:${port}/`, { ...init, headers });
    },
    webBrowserArgs: [
      `--host-resolver-rules=MAP *.invalid ~NOTFOUND, MAP * 127.0.0.1:${port}, EXCLUDE 127.0.0.1`,
      '--ignore-certificate-errors',
      '--no-proxy-server',
    ],
  };
}
