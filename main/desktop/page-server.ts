// Answers the requests of the application's own origin inside the browser; nothing listens on a port.

import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { deflateRaw } from 'node:zlib';
import type { Protocol } from 'devtools-protocol';
import { APP_ADDRESS } from '../../contracts/wire.ts';
import { isTrustedRendererLocation } from './renderer-boundary.ts';

export type PageAnswer = Omit<Protocol.Fetch.FulfillRequestRequest, 'requestId'>;

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.webm': 'video/webm',
  '.mp4': 'video/mp4',
  '.woff2': 'font/woff2',
};

const CONTENT_SECURITY_POLICY = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "media-src 'self' data: blob:",
  "font-src 'self' data:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

const PARCEL_PART_BYTES = 1024 * 1024;
/** A parcel that no page fetched in this time belongs to a page that has gone. */
const PARCEL_LIFETIME_MS = 120_000;

function answer(responseCode: number, body?: Buffer, headers: Record<string, string> = {}): PageAnswer {
  const responseHeaders = Object.entries({ 'cache-control': 'no-store', ...headers }).map(([name, value]) => ({
    name,
    value,
  }));
  return { responseCode, responseHeaders, body: body?.toString('base64') ?? '' };
}

/** Videos can seek only where ranges are answered. */
function rangeAnswer(body: Buffer, range: string | undefined, headers: Record<string, string>): PageAnswer {
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? [];
  if (from === undefined) return answer(200, body, headers);
  const [start, end] = [Number(from), Math.min(to ? Number(to) : body.length, body.length - 1)];
  if (start > end) return answer(416, undefined, { 'content-range': `bytes */${body.length}` });
  return answer(206, body.subarray(start, end + 1), {
    ...headers,
    'content-range': `bytes ${start}-${end}/${body.length}`,
  });
}

/** The pieces of each part of a parcel; no byte is copied. */
function cutIntoParts(chunks: readonly Buffer[]): Buffer[][] {
  const parts: Buffer[][] = [];
  let offset = 0;
  for (let rest of chunks) {
    while (rest.length > 0) {
      const piece = rest.subarray(0, PARCEL_PART_BYTES - (offset % PARCEL_PART_BYTES));
      (parts[Math.floor(offset / PARCEL_PART_BYTES)] ??= []).push(piece);
      offset += piece.length;
      rest = rest.subarray(piece.length);
    }
  }
  return parts;
}

export class PageServer {
  /** Bodies that are served once, by address. */
  private readonly handouts = new Map<string, { body: Promise<Buffer>; type: string; expiry: NodeJS.Timeout }>();

  constructor(private readonly pageFolder: string) {}

  /** Holds a large message for one page and gives the addresses of its parts. */
  holdParcel(chunks: readonly Buffer[]): string[] {
    let turn = Promise.resolve();
    return cutIntoParts(chunks).map((pieces) => {
      // One part is joined in each turn of the loop. The pipe is slower than deflating, which runs on other threads.
      turn = turn.then(() => nextTurn());
      const deflated = turn.then(() => promisify(deflateRaw)(Buffer.concat(pieces), { level: 1 }));
      return this.hold(deflated, 'application/octet-stream');
    });
  }

  /** Holds a document for a window without the bridge. Its address can't be guessed, so no page can go there. */
  holdDocument(html: string): string {
    return this.hold(Promise.resolve(Buffer.from(html)), 'text/html; charset=utf-8');
  }

  /** A refused document gets status 204, which leaves its window where it is. */
  async answer({ request, resourceType }: Protocol.Fetch.RequestPausedEvent): Promise<PageAnswer> {
    const handout = this.handouts.get(request.url);
    if (handout) {
      this.handouts.delete(request.url);
      clearTimeout(handout.expiry);
      return answer(200, await handout.body, { 'content-type': handout.type });
    }
    if (resourceType !== 'Document') return this.file(new URL(request.url).pathname, request.headers.Range);
    return isTrustedRendererLocation(APP_ADDRESS, request.url) ? this.file('/index.html') : answer(204);
  }

  private hold(body: Promise<Buffer>, type: string): string {
    const address = `${APP_ADDRESS}once/${randomUUID()}`;
    const expiry = setTimeout(() => this.handouts.delete(address), PARCEL_LIFETIME_MS).unref();
    this.handouts.set(address, { body, type, expiry });
    return address;
  }

  /** `pathname` comes from a parsed address and stays encoded, so it can't climb out of the folder. */
  private async file(pathname: string, range?: string): Promise<PageAnswer> {
    const body = await readFile(join(this.pageFolder, pathname)).catch(() => undefined);
    if (!body) return answer(404);
    return rangeAnswer(body, range, {
      'content-type': CONTENT_TYPES[extname(pathname)] ?? 'application/octet-stream',
      'content-security-policy': CONTENT_SECURITY_POLICY,
      'accept-ranges': 'bytes',
    });
  }
}
