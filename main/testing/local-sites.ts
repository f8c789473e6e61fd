// One server on loopback that plays any number of public sites, over http and https.

import { once } from 'node:events';
import http, { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import https from 'node:https';
import net, { type AddressInfo, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { localNetwork, MEANT_URL_HEADER } from './local-network.ts';
import { selfSignedCertificate } from './self-signed-certificate.ts';

export interface SiteRequest {
  url: URL;
  method: string;
  headers: IncomingHttpHeaders;
  body: string;
}

/** A text is an HTML page. With nothing, the route has taken the raw response over or leaves the request hanging. */
export type SiteAnswer =
  | string
  | { status?: number; headers?: Record<string, string>; body?: string | Uint8Array; json?: unknown }
  | undefined;
export type SiteRoute =
  SiteAnswer | ((request: SiteRequest, response: ServerResponse) => SiteAnswer | Promise<SiteAnswer>);

const TLS_HANDSHAKE_BYTE = 0x16;

function send(response: ServerResponse, answer: NonNullable<SiteAnswer>): void {
  const { status = 200, headers = {}, body = '', json } = typeof answer === 'string' ? { body: answer } : answer;
  const type = json === undefined ? 'text/html; charset=utf-8' : 'application/json';
  response
    .writeHead(status, { 'content-type': type, ...headers })
    .end(json === undefined ? body : JSON.stringify(json));
}

/** The browser asks its maker's services by itself, at moments that no test can foresee. */
const BROWSER_VENDOR_HOST =
  /^(clients\d*|accounts|android\.clients|www)\.google\.com$|\.(googleapis|gstatic|gvt1)\.com$/;

/** Routes are found by "host/path", then by "host", then under "*". The server ends with the test. */
export async function startLocalSites(routes: Record<string, SiteRoute>) {
  const requests: SiteRequest[] = [];
  const serve = (scheme: string) => async (incoming: IncomingMessage, response: ServerResponse) => {
    const { method = 'GET', headers } = incoming;
    const url = new URL(headers[MEANT_URL_HEADER]?.toString() ?? `${scheme}://${headers.host}${incoming.url}`);
    const request = { url, method, headers, body: await text(incoming).catch(() => '') };
    if (!BROWSER_VENDOR_HOST.test(url.hostname)) requests.push(request);
    const route = routes[url.hostname + url.pathname] ??
      routes[url.hostname] ??
      routes['*'] ?? { status: 404, body: 'not found' };
    const answer = typeof route === 'function' ? await route(request, response) : route;
    if (answer !== undefined) send(response, answer);
  };
  const plain = http.createServer(serve('http'));
  const secure = https.createServer(selfSignedCertificate(), serve('https'));
  const sockets = new Set<Socket>();
  const server = net.createServer((socket) => {
    sockets.add(socket.on('error', () => socket.destroy()));
    socket.once('data', (first) => {
      const isSecure = first[0] === TLS_HANDSHAKE_BYTE;
      socket.pause().unshift(first);
      (isSecure ? secure : plain).emit('connection', socket);
      if (!isSecure) socket.resume();
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  const { port } = server.address() as AddressInfo;
  return { port, routes, requests, ...localNetwork(port) };
}

export type LocalSites = Awaited<ReturnType<typeof startLocalSites>>;

/** A route whose page never ends. */
export const endlessPage: SiteRoute = (_, response) => {
  const paragraph = `<p>${'endless '.repeat(8_000)}</p>`;
  const writeMore = (error?: Error | null) => error ?? setTimeout(() => response.write(paragraph, writeMore), 1);
  response.writeHead(200, { 'content-type': 'text/html' });
  writeMore();
  return undefined;
};

export const redirectTo = (location: string, status = 302): SiteAnswer => ({ status, headers: { location } });
