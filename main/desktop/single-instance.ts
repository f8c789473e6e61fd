import { createHash } from 'node:crypto';
import { link, mkdir, rename, rm } from 'node:fs/promises';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { asList, asText, parseJson } from '../../contracts/values.ts';

const MAX_COMMAND_LINE_CHARACTERS = 256 * 1024;
/** Longer socket paths are silently cut by the system. */
const MAX_SOCKET_PATH_BYTES = 90;
const ATTEMPTS = 50;
const QUITTING = 'quitting';

/** Takes the command line of a second start. False while quitting: that start then waits and opens its own window. */
export type TakeSecondStart = (argv: string[]) => boolean;

function socketAddress(folder: string): string {
  const name = `quillfen-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  const inFolder = join(folder, 'instance.sock');
  if (Buffer.byteLength(inFolder) <= MAX_SOCKET_PATH_BYTES) return inFolder;
  return join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), name);
}

/** Whether an instance took the text. One that is quitting takes none, and answers only by its end. */
function handOver(address: string, text: string): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = '';
    const socket = connect(address, () => socket.write(`${text}\n`));
    socket.setEncoding('utf8').on('data', (chunk: string) => (answer += chunk));
    socket.on('error', () => resolve(false)).on('close', (hadError) => resolve(!hadError && answer !== QUITTING));
  });
}

function listen(address: string, takeSecond: TakeSecondStart): Promise<Server | undefined> {
  const server = createServer((socket) => {
    let text = '';
    socket.setEncoding('utf8').on('error', () => socket.destroy());
    socket.on('data', (chunk: string) => {
      text += chunk;
      if (text.length > MAX_COMMAND_LINE_CHARACTERS) socket.destroy();
      else if (!text.endsWith('\n')) return;
      else if (!text.trim() || takeSecond(asList(parseJson(text)).map(asText))) socket.end();
      else socket.write(QUITTING);
    });
  });
  return new Promise((resolve) =>
    server.once('error', () => resolve(undefined)).listen(address, () => resolve(server)),
  );
}

const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  );

/** A socket file that a killed instance left behind is moved aside in one step, and put back if it lives after all. */
async function clearDeadSocket(address: string): Promise<void> {
  const aside = `${address}.${process.pid}.old`;
  if ((await handOver(address, '')) || !(await succeeds(rename(address, aside)))) return;
  if (await handOver(aside, '')) await succeeds(link(aside, address));
  await rm(aside, { force: true });
}

/** The server when this is the first instance; null when another one took over the command line. */
export async function singleInstance(
  folder: string,
  argv: string[],
  takeSecond: TakeSecondStart,
): Promise<Server | null> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const address = socketAddress(folder);
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    if (await handOver(address, JSON.stringify(argv))) return null;
    // The socket listens under a private name before it takes the shared one, so that a bound name always answers.
    const ownAddress = process.platform === 'win32' ? address : `${address}.${process.pid}`;
    const server = await listen(ownAddress, takeSecond);
    if (server && ownAddress === address) return server;
    const isFirst = server && (await succeeds(link(ownAddress, address)));
    if (ownAddress !== address) await rm(ownAddress, { force: true });
    if (isFirst) return server;
    server?.close();
    if (server) await clearDeadSocket(address);
    else await sleep(20);
  }
  throw new Error(`无法确认是否已有 Quillfen 在运行：${address}`);
}
