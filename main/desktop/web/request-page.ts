// A request through the browser's network stack, with the user's logins: a navigation that never commits.

import type { Protocol } from 'devtools-protocol';
import { withinLimits } from '../../base/time-limit.ts';
import type { DevToolsSession } from '../devtools.ts';

type Pause = Protocol.Fetch.RequestPausedEvent;

export interface SingleRequest {
  url: string;
  method: string;
  headers: Headers;
  body?: Buffer;
  signal?: AbortSignal | null;
}

/** A body is read whether or not its caller reads along, so that the page comes free; hence these two bounds. */
const MAX_BODY_BYTES = 32 * 1_024 * 1_024;
const BODY_TIMEOUT = { ms: 60_000, message: '网页正文读取超时（timeout）。' };
const READ_SIZE_BYTES = 1 << 18;
const STATUSES_WITHOUT_BODY = [204, 205, 304];

function responseHeaders(entries: Protocol.Fetch.HeaderEntry[] = []): Headers {
  const headers = new Headers();
  for (const { name, value } of entries) {
    // Headers hold one character a byte.
    if (/^[\w!#$%&'*+.^`|~-]+$/.test(name))
      headers.append(name, Buffer.from(value.replace(/[\0\r\n]/g, ' ')).toString('latin1'));
  }
  return headers;
}

/** A hidden page that serves one request at a time and follows no redirect. */
export class RequestPage {
  private onPause?: (pause: Pause) => void;

  constructor(
    readonly targetId: string,
    private readonly page: DevToolsSession,
    private readonly browser: DevToolsSession,
  ) {}

  /** A stored copy or a site's service worker would answer in the server's place. */
  async prepare(): Promise<void> {
    await Promise.all([
      this.page.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      this.page.send('Network.setCacheDisabled', { cacheDisabled: true }),
      this.page.send('Network.setBypassServiceWorker', { bypass: true }),
    ]);
  }

  receive(pause: Pause): void {
    if (this.onPause) this.onPause(pause);
    else this.abandon(pause);
  }

  close(): void {
    this.browser.post('Target.closeTarget', { targetId: this.targetId });
  }

  /** `onDone` is called once, when the body has ended; it is told whether the page can serve again. */
  async send(request: SingleRequest, onDone: (isReusable: boolean) => void): Promise<Response> {
    try {
      const { pause, navigation } = await withinLimits({ signal: request.signal }, () => this.exchange(request));
      const finish = (isWhole: boolean) => {
        this.abandon(pause);
        if (isWhole)
          navigation.then(
            () => onDone(true),
            () => onDone(false),
          );
        else onDone(false);
      };
      // The browser turns some addresses to https by itself, and asks about the new request without any response.
      const status = pause.responseStatusCode ?? 307;
      const headers = responseHeaders(
        pause.responseStatusCode ? pause.responseHeaders : [{ name: 'location', value: pause.request.url }],
      );
      if (status < 200 || status > 599) throw new Error(`HTTP ${status}`);
      const isRedirect = status >= 300 && status < 400 && headers.has('location');
      if (!isRedirect && !STATUSES_WITHOUT_BODY.includes(status)) {
        return new Response(this.streamBody(pause, request.signal, finish), { status, headers });
      }
      finish(true);
      return new Response(null, { status, headers });
    } catch (error) {
      onDone(false);
      throw error;
    }
  }

  private async exchange({ url, method, headers, body }: SingleRequest) {
    const navigation = this.page.send('Page.navigate', { url });
    const failure = navigation.then(({ errorText }) => Promise.reject(new Error(errorText ?? 'net::ERR_FAILED')));
    const nextPause = () =>
      Promise.race([new Promise<Pause>((resolve) => (this.onPause = resolve)), failure]).finally(
        () => (this.onPause = undefined),
      );

    const { requestId, request } = await nextPause();
    const merged = new Headers(request.headers);
    for (const [name, value] of headers) merged.set(name, value);
    this.browser.post('Fetch.continueRequest', {
      requestId,
      method,
      postData: body?.toString('base64'),
      headers: [...merged].map(([name, value]) => ({ name, value })),
      interceptResponse: true,
    });
    const pause = await nextPause();
    if (!pause.responseErrorReason) return { pause, navigation };
    // Only the navigation knows the exact reason.
    this.browser.post('Fetch.continueRequest', { requestId: pause.requestId });
    return failure;
  }

  private streamBody({ requestId }: Pause, signal: SingleRequest['signal'], finish: (isWhole: boolean) => void) {
    const cancelled = new AbortController();
    const stream = this.browser.send('Fetch.takeResponseBodyAsStream', { requestId });
    const pump = async (sink: ReadableStreamDefaultController<Uint8Array>, ended: AbortSignal) => {
      const handle = (await stream).stream;
      for (let size = 0, isOver = false; !isOver && !ended.aborted; ) {
        const { data, base64Encoded, eof } = await this.browser.send('IO.read', { handle, size: READ_SIZE_BYTES });
        const chunk = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
        size += chunk.length;
        if (size > MAX_BODY_BYTES) throw new Error('响应超过读取上限。');
        if (chunk.length > 0) sink.enqueue(chunk);
        isOver = eof;
      }
      sink.close();
    };
    const readAll = async (sink: ReadableStreamDefaultController<Uint8Array>) => {
      const limits = { timeout: BODY_TIMEOUT, signal };
      const stopped = { signal: cancelled.signal };
      let isWhole = true;
      try {
        await withinLimits(stopped, () => withinLimits(limits, (ended) => pump(sink, ended)));
      } catch (error) {
        isWhole = false;
        sink.error(error);
      }
      // Without a stream there is nothing to close.
      stream.then(
        ({ stream: handle }) => this.browser.post('IO.close', { handle }),
        () => undefined,
      );
      finish(isWhole);
    };
    return new ReadableStream<Uint8Array>({ start: (sink) => void readAll(sink), cancel: () => cancelled.abort() });
  }

  private abandon({ requestId }: Pause): void {
    this.browser.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }
}
