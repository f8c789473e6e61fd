// A stdio MCP server that behaves, or misbehaves, as the `ServerScript` in the JSON file of its first argument says.

import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { asRecord, asText, type JsonObject } from '../../../contracts/values.ts';

export interface ServerScript {
  tools?: unknown;
  instructions?: string;
  /** Never answers, and doesn't end when its input does. */
  mute?: boolean;
  /** The last words of a process that ends at once. */
  crashAtStart?: string;
  /** Goes on when its input has ended. */
  staysAlive?: boolean;
  /** A file that gets the process's id. */
  pidFile?: string;
  /** Written without end once the tools are listed. */
  flood?: string;
  /** A file that gets one line for each call: the tool's name, or the argument `logAs`. */
  callLog?: string;
}

const script: ServerScript = JSON.parse(readFileSync(process.argv[2] ?? '', 'utf8'));

function reply(id: unknown, result: unknown): void {
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, result })}\n`);
}

function flood(stream: NodeJS.WriteStream, text: string): void {
  stream.write(text.repeat(Math.ceil(65_536 / text.length)), () => setImmediate(flood, stream, text));
}

/** The arguments of a call say what becomes of it. */
function serveCall(id: unknown, { name, arguments: given }: JsonObject): void {
  const args = asRecord(given);
  if (script.callLog) appendFileSync(script.callLog, `${asText(args.logAs) || asText(name)}\n`);
  if (args.crash) process.exit(1);
  if (args.hang) return;
  if (args.refusal) {
    const error = { code: -32_602, message: asText(args.refusal).repeat(Number(args.times ?? 1)) };
    return void process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, error })}\n`);
  }
  const text = asText(args.repeat).repeat(Number(args.times ?? 0)) || (process.env.GREETING ?? 'done');
  const answer = () => reply(id, args.result ?? { content: [{ type: 'text', text }] });
  if (args.delayMs) setTimeout(answer, Number(args.delayMs));
  else answer();
}

if (script.pidFile) writeFileSync(script.pidFile, `${process.pid}`);
if (script.crashAtStart) {
  process.stderr.write(script.crashAtStart);
  process.exit(1);
}
if (script.mute || script.staysAlive) setInterval(() => undefined, 1_000);
process.stderr.write('ready\n');

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = asRecord(JSON.parse(line));
  if (script.mute) continue;
  if (method === 'initialize') {
    const { protocolVersion } = asRecord(params);
    const serverInfo = { name: 'scripted', version: '2.1' };
    reply(id, { protocolVersion, capabilities: { tools: {} }, serverInfo, instructions: script.instructions });
  }
  if (method === 'tools/call') serveCall(id, asRecord(params));
  if (method === 'tools/list') {
    reply(id, { tools: script.tools ?? [] });
    if (script.flood) for (const stream of [process.stdout, process.stderr]) flood(stream, script.flood);
  }
}
