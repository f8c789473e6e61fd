// Runs in every document before its own scripts and offers the application's page its bridge.

import { type DesktopBridge, events, messages, requests } from '../../contracts/bridge.ts';
import type { PastedFiles } from '../../contracts/window.ts';
import { APP_ADDRESS, BRIDGE_CHANNELS, FILES_FUNCTION, SEND_BINDING } from '../../contracts/wire.ts';
import { type Connection, connect } from './connection.ts';

/** Main puts this in front of the script. */
declare const QUILLFEN_PLATFORM: string;

const MAX_PASTED_FILES = 8;

async function toBase64(file: File): Promise<string> {
  const reader = new FileReader();
  await new Promise((resolve, reject) => {
    reader.onload = resolve;
    reader.onerror = () => reject(reader.error);
    // The new blob carries no type, so the file's own type can't put a comma into the data URL,
    // and what follows the first comma is the data.
    reader.readAsDataURL(new Blob([file]));
  });
  return typeof reader.result === 'string' ? (reader.result.split(',')[1] ?? '') : '';
}

/**
 * File objects can't travel as JSON. They are held here under a random token while main is asked
 * for their paths, and the function on the window hands them out for that token.
 */
function fileRequests({ request }: Connection) {
  const held = new Map<string, File[]>();
  Object.defineProperty(window, FILES_FUNCTION, { value: (token: string) => held.get(token) ?? [] });

  /** Only main can tell where a file object lies; a file that isn't on disk has an empty path. */
  async function pathsOf(files: readonly File[]): Promise<string[]> {
    const token = crypto.randomUUID();
    held.set(token, [...files]);
    try {
      return (await request(BRIDGE_CHANNELS.filePaths, [token])) as string[];
    } finally {
      held.delete(token);
    }
  }

  const withPaths =
    (channel: string) =>
    async (files: readonly File[] = []) =>
      request(channel, [(await pathsOf(files)).filter(Boolean)]);

  async function ingestPastedFiles(all: readonly File[] = []) {
    const files = [...all].slice(0, MAX_PASTED_FILES);
    const paths = await pathsOf(files);
    const pasted: PastedFiles = { paths: paths.filter(Boolean), inline: [] };
    // Relies on main returning one path for each file, in the same order. With paths ["/a.txt",
    // ""] the first file goes by path and the second is sent along as Base64.
    for (const file of files.filter((_, index) => !paths[index])) {
      const [name, type] = [file.name || 'clipboard-image.png', file.type || 'application/octet-stream'];
      pasted.inline.push({ name, type, data: await toBase64(file) });
    }
    return request('ingestPastedFiles', [pasted]);
  }

  return {
    openDroppedWorkspaces: withPaths('openDroppedWorkspaces'),
    authorizeDroppedFiles: withPaths('authorizeDroppedFiles'),
    ingestPastedFiles,
  };
}

function createBridge(connection: Connection): DesktopBridge {
  const bridge: Record<string, unknown> = { platform: QUILLFEN_PLATFORM };
  for (const name of Object.keys(requests)) bridge[name] = (...args: unknown[]) => connection.request(name, args);
  // The page isn't offered deepLinksReady, since subscribing to deepLink sends it.
  for (const name of Object.keys(messages).filter((name) => name !== 'deepLinksReady')) {
    bridge[name] = (...args: unknown[]) => connection.post(name, args);
  }
  for (const name of Object.keys(events)) {
    bridge[`on${name.charAt(0).toUpperCase()}${name.slice(1)}`] = (listener: (payload: unknown) => void) => {
      const unsubscribe = connection.subscribe(name, listener);
      // Sent after subscribing, so that a link sent in response finds its listener.
      if (name === 'deepLink') connection.post('deepLinksReady', []);
      return unsubscribe;
    };
  }
  // The file requests are spread last, so they replace any plain forwarding function of the same
  // name.
  return Object.freeze({ ...bridge, ...fileRequests(connection) }) as unknown as DesktopBridge;
}

/** The browser tells main of neither a closing nor a maximised window; these two listeners do. */
function reportWindowChanges(connection: Connection): void {
  let isNavigating = false;
  navigation.addEventListener('navigate', ({ destination }) => {
    // Leaving for another document also fires beforeunload. The flag lets that pass, while a
    // closing, which has no navigation before it, is held back. The timer resets the flag in case
    // the document stays.
    isNavigating = !destination.sameDocument;
    setTimeout(() => (isNavigating = false), 0);
  });
  addEventListener('beforeunload', (event) => {
    if (!isNavigating) event.preventDefault();
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  addEventListener('resize', () => {
    clearTimeout(timer);
    // Dragging an edge fires many resize events; main hears once, 50 ms after the last.
    timer = setTimeout(() => connection.post(BRIDGE_CHANNELS.resized, []), 50);
  });
}

/**
 * Taken and removed before the page's scripts run, so they reach main through the bridge and not
 * through the raw binding.
 */
const send: ((text: string) => void) | undefined = Reflect.get(window, SEND_BINDING);
Reflect.deleteProperty(window, SEND_BINDING);
// A window that the page opens begins blank, and this script doesn't run again when the page arrives in it.
const pathname = location.href === 'about:blank' ? '/' : location.pathname;
// Frames and documents at other addresses get no bridge, though the binding has been removed from
// them too.
if (send && window.top === window && window.origin + pathname === APP_ADDRESS) {
  const connection = connect(send);
  Object.defineProperty(window, 'quillfen', { value: createBridge(connection) });
  reportWindowChanges(connection);
}
