// A client of the DevTools protocol over a browser's pipe: JSON messages, each ended by a zero byte.

import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Send = (method: string, params: unknown, sessionId?: string) => Promise<unknown>;

/**
 * An answer carries the `id` of its call; a message without one is an event, for the session named
 * by `sessionId` or else for the browser.
 */
interface Incoming {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: { sessionId?: string };
  result?: unknown;
  error?: { message: string };
}

/** The browser itself, or one of its pages. */
export class DevToolsSession {
  private readonly events = new EventEmitter().setMaxListeners(0);

  constructor(
    private readonly transmit: Send,
    readonly id?: string,
  ) {}

  send<Method extends keyof Commands>(method: Method, ...params: Commands[Method]['paramsType']) {
    return this.transmit(method, params[0] ?? {}, this.id) as Promise<Commands[Method]['returnType']>;
  }

  /** For commands whose only failure is that the page has gone meanwhile. */
  post<Method extends keyof Commands>(method: Method, ...params: Commands[Method]['paramsType']): void {
    // The rejection has to be caught, or a page that closes in mid-call would raise an unhandled
    // rejection.
    this.send(method, ...params).catch(() => undefined);
  }

  /** Returns the function that ends the subscription. */
  on<Name extends keyof Events>(name: Name, listener: (params: Events[Name][0]) => void): () => void {
    this.events.on(name, listener);
    return () => this.events.off(name, listener);
  }

  dispatch(name: string, params: unknown): void {
    this.events.emit(name, params);
  }
}

/**
 * Shares one pipe among all sessions: call numbers are counted across them, so an answer finds its
 * call by number alone.
 */
export class DevToolsConnection {
  readonly root = new DevToolsSession((...call) => this.transmit(...call));
  private readonly sessions = new Map<string, DevToolsSession>();
  private readonly calls = new Map<number, { sessionId?: string; settle: (answer: Incoming) => void }>();
  private lastCallId = 0;
  private isClosed = false;

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    let pieces: Buffer[] = [];
    input.on('data', (chunk: Buffer) => {
      let start = 0;
      // If `{"id":1}` and a zero byte are followed by `{"id"` in one chunk, the zero is at 8, the
      // first 8 bytes are handled as a message, and the 5 from 9 on wait in `pieces` for the next
      // chunk.
      for (let end = chunk.indexOf(0); end !== -1; start = end + 1, end = chunk.indexOf(0, start)) {
        // Joined as bytes before decoding, since a chunk can end inside a character of several
        // bytes.
        const text = Buffer.concat([...pieces, chunk.subarray(start, end)]).toString();
        pieces = [];
        this.receive(JSON.parse(text));
      }
      if (start < chunk.length) pieces.push(chunk.subarray(start));
    });
    input.on('close', () => this.close());
    for (const stream of [input, output]) stream.on('error', () => this.close());
  }

  /** The session of an attached target; it exists from the `Target.attachedToTarget` event on. */
  session(sessionId: string): DevToolsSession {
    // The same id gives the same session until it detaches. It has to be asked for while the
    // attach event is being handled, because `receive` drops events of unknown sessions.
    let session = this.sessions.get(sessionId);
    if (!session) {
      session = new DevToolsSession((...call) => this.transmit(...call), sessionId);
      this.sessions.set(sessionId, session);
    }
    return session;
  }

  close(): void {
    // Set first, so a call made from now on is rejected at once instead of waiting for an answer.
    this.isClosed = true;
    this.failCalls(() => true, 'the browser has ended');
  }

  private transmit(method: string, params: unknown, sessionId?: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.isClosed) return reject(new Error(`${method}: the browser has ended`));
      const id = ++this.lastCallId;
      const settle = ({ result, error }: Incoming) =>
        error ? reject(new Error(`${method}: ${error.message}`)) : resolve(result);
      this.calls.set(id, { sessionId, settle });
      // The zero byte can end a message because `JSON.stringify` escapes one inside a string.
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  private receive(message: Incoming): void {
    if (message.id !== undefined) {
      this.calls.get(message.id)?.settle(message);
      this.calls.delete(message.id);
      return;
    }
    const session = message.sessionId ? this.sessions.get(message.sessionId) : this.root;
    // Listeners hear of a detach before its open calls fail, so the window is already marked
    // closed when those rejections arrive.
    session?.dispatch(message.method ?? '', message.params);
    const detachedId = message.method === 'Target.detachedFromTarget' && message.params?.sessionId;
    if (detachedId) {
      this.sessions.delete(detachedId);
      this.failCalls((sessionId) => sessionId === detachedId, 'the page has closed');
    }
  }

  private failCalls(isAffected: (sessionId?: string) => boolean, message: string): void {
    for (const [id, call] of this.calls) {
      if (!isAffected(call.sessionId)) continue;
      this.calls.delete(id);
      call.settle({ error: { message } });
    }
  }
}
