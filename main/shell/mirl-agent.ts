// Finds out whether Mirl, a separate agent service, runs on this computer, and what it offers.

import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { errorCode } from '../../contracts/errors.ts';
import { asList, asRecord, isFiniteNumber, type JsonObject } from '../../contracts/values.ts';

/**
 * Applies to each request by itself. The two run side by side, so a silent service costs about
 * three seconds, not six.
 */
const TIMEOUT_MS = 3_000;
const MAX_PORT = 65_535;
const MAX_TOKEN_LENGTH = 512;
const MAX_AGENTS = 100;

export type LocalMirlAgentStatus =
  | { connected: false; reason: 'not-installed' | 'invalid-server-info' | 'unreachable' }
  | { connected: true; version?: string; agent?: string; agents: { id: string; name: string }[] };

/**
 * Holds only values that passed readServerInfo: a whole port from 1 to 65535 and a token of 1 to
 * 512 characters.
 */
interface ServerInfo {
  port: number;
  token: string;
}

async function readServerInfo(home: string): Promise<ServerInfo | 'not-installed' | 'invalid-server-info'> {
  try {
    const { port, token } = asRecord(JSON.parse(await readFile(join(home, 'server-info.json'), 'utf8')));
    // The port becomes part of the address in ask, so 0, 1.5 and 70000 are all refused here.
    const hasPort = isFiniteNumber(port) && Number.isInteger(port) && port >= 1 && port <= MAX_PORT;
    const hasToken = typeof token === 'string' && token.length > 0 && token.length <= MAX_TOKEN_LENGTH;
    return hasPort && hasToken ? { port, token } : 'invalid-server-info';
  } catch (error) {
    // Only an absent file counts as not installed. A file that can't be read or isn't JSON also
    // ends here and counts as invalid.
    return errorCode(error) === 'ENOENT' ? 'not-installed' : 'invalid-server-info';
  }
}

/** Nothing unless the service answers in time, with success and with JSON. */
async function ask({ port, token }: ServerInfo, path: string): Promise<JsonObject | undefined> {
  try {
    const response = await fetch(`http://127.0.0.1:${port}${path}`, {
      headers: { Authorization: `Bearer ${token}` },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    // The body is read before the status is looked at, so a reply that isn't JSON ends in the
    // catch whatever its status. A JSON null is turned away before asRecord sees it.
    const body: unknown = await response.json();
    return response.ok && body !== null ? asRecord(body) : undefined;
  } catch {
    // A refused connection, a timeout and malformed JSON all look alike to the caller, which
    // reports them as unreachable.
    return undefined;
  }
}

const optionalText = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** Never fails. */
export async function inspectLocalMirlAgent(
  home = process.env.MIRL_HOME || join(homedir(), '.mirlet'),
): Promise<LocalMirlAgentStatus> {
  const server = await readServerInfo(home);
  // A string is the reason why there is no usable file; it's passed on without any request being
  // sent.
  if (typeof server === 'string') return { connected: false, reason: server };
  const [health, listing] = await Promise.all([ask(server, '/api/health'), ask(server, '/api/agents')]);
  if (health?.status !== 'ok' || !listing) return { connected: false, reason: 'unreachable' };
  // Entries are filtered before the cut, so unusable ones don't use up the hundred places. Copying
  // just id and name keeps other fields of the service from reaching the caller.
  const agents = asList(listing.agents)
    .map(asRecord)
    .flatMap(({ id, name }) => (typeof id === 'string' && typeof name === 'string' ? [{ id, name }] : []))
    .slice(0, MAX_AGENTS);
  return { connected: true, version: optionalText(health.version), agent: optionalText(health.agent), agents };
}
