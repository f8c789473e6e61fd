/*
 * Carries calls, posts and events between the page and main as JSON text. A request is written
 * with a number and waits in a map until an answer or failure with that number settles it.
 * Incoming messages are handled at once while nothing is queued; a parcel, whose content must be
 * fetched first, starts a backlog that later messages join, so none overtakes it. Revisions are
 * patched onto the last payload of their series, and listeners get the whole result.
 */
import { applyJsonPatch } from '../../contracts/json-patch.ts';
import {
  BRIDGE_CHANNELS,
  type DesktopNotification,
  type MainMessage,
  type PageMessage,
  RECEIVE_FUNCTION,
} from '../../contracts/wire.ts';
import { hasUsersAttention } from '../kit/window-attention.ts';

type Listener = (payload: unknown) => void;

export interface Connection {
  request: (channel: string, args: unknown[]) => Promise<unknown>;
  post: (channel: string, args: unknown[]) => void;
  subscribe: (event: string, listener: Listener) => () => void;
}

async function fetchPart(address: string): Promise<ArrayBuffer> {
  const { body } = await fetch(address);
  return new Response(body?.pipeThrough(new DecompressionStream('deflate-raw'))).arrayBuffer();
}

async function fetchParcel({ parts, encoding }: MainMessage & { kind: 'parcel' }): Promise<MainMessage> {
  const bodies = await Promise.all(parts.map(fetchPart));
  // One decoder runs over all parts in order, because a character's bytes may be split between the
  // end of one part and the start of the next.
  const decoder = new TextDecoder(encoding);
  return JSON.parse(bodies.map((body) => decoder.decode(body, { stream: true })).join(''));
}

/** One ordered channel to main: answers and events are handled in the order in which main sent them. */
export function connect(send: (text: string) => void): Connection {
  const calls = new Map<number, { resolve: Listener; reject: (error: Error) => void }>();
  const listeners = new Map<string, Set<Listener>>();
  const latestOfSeries = new Map<string, unknown>();
  let lastCallId = 0;
  let backlog: Promise<void> | undefined;

  // As an object, the arguments keep their gaps: [undefined, 1] becomes {"1":1}, where an array
  // would turn undefined into null. A post has no id, and JSON leaves the key out.
  const write = (channel: string, args: unknown[], id?: number) =>
    send(JSON.stringify({ id, channel, args: Object.assign({}, args) } satisfies PageMessage));

  function notify(id: string, { title, body, onlyWhenUnfocused }: DesktopNotification): void {
    if (onlyWhenUnfocused && hasUsersAttention()) return;
    new Notification(title, { body }).onclick = () => write(BRIDGE_CHANNELS.notificationClicked, [id]);
  }

  function emit(name: string, payload: unknown): void {
    for (const listener of listeners.get(name) ?? []) {
      try {
        listener(payload);
      } catch (error) {
        // Reported rather than thrown, so one failing listener doesn't keep the event from the
        // others.
        reportError(error);
      }
    }
  }

  function revise({ name, series, isLast, patch }: MainMessage & { kind: 'revision' }): void {
    // Meant for the document before this one; main sends the next event whole.
    if (!latestOfSeries.has(series) && !(patch && 'value' in patch)) return;
    const payload = applyJsonPatch(latestOfSeries.get(series), patch);
    if (isLast) latestOfSeries.delete(series);
    else latestOfSeries.set(series, payload);
    emit(name, payload);
  }

  function handle(message: MainMessage): void {
    if (message.kind === 'event') emit(message.name, message.payload);
    if (message.kind === 'revision') revise(message);
    if (message.kind === 'notification') notify(message.id, message.notification);
    if (message.kind === 'answer') calls.get(message.id)?.resolve(message.value);
    if (message.kind === 'failure') calls.get(message.id)?.reject(new Error(message.message));
    if (message.kind === 'answer' || message.kind === 'failure') calls.delete(message.id);
  }

  function receive(text: string): void {
    const message: MainMessage = JSON.parse(text);
    if (!backlog && message.kind !== 'parcel') return handle(message);
    // The download starts on arrival, not when its turn comes, so queued parcels load side by
    // side.
    const arrival = message.kind === 'parcel' ? fetchParcel(message) : message;
    const turn: Promise<void> = Promise.resolve(backlog)
      .then(async () => handle(await arrival))
      // The caller of an answer goes on before the next message is handled, as it does without a backlog.
      .then(nextTask, reportError)
      .finally(() => {
        // Only the last turn in the queue may clear it; an earlier one would let new messages run
        // ahead of those still waiting.
        if (backlog === turn) backlog = undefined;
      });
    backlog = turn;
  }
  Object.defineProperty(window, RECEIVE_FUNCTION, { value: receive });

  return {
    request: (channel, args) =>
      new Promise((resolve, reject) => {
        // Written before it is recorded: if the arguments can't be turned into JSON, the promise
        // rejects and no entry stays in the map.
        write(channel, args, ++lastCallId);
        calls.set(lastCallId, { resolve, reject });
      }),
    post: write,
    subscribe(event, listener) {
      // A wrapper of its own for each subscription lets the same listener be added twice and
      // removed once.
      const handler: Listener = (payload) => listener(payload);
      listeners.set(event, new Set(listeners.get(event)).add(handler));
      return () => void listeners.get(event)?.delete(handler);
    },
  };
}

/** Unlike a timer, a message isn't slowed down in a minimised window. */
function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve(port1.close());
    port2.postMessage(undefined);
  });
}
