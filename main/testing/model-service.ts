// A model service on loopback that answers from a script, in the API family that the request's path asks for.

import { EventEmitter, once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '../../contracts/errors.ts';
import type { ProviderConfig, ProviderInput, ProviderProtocol } from '../../contracts/settings.ts';
import { asRecord, type JsonObject, parseJson } from '../../contracts/values.ts';
import { type WireAnswer, WIRES } from './model-frames.ts';
import { describeRequest, type ModelRequest } from './model-request.ts';

export type { ModelRequest };

export interface ScriptedToolCall {
  name: string;
  /** A text is sent as it is, also when it is no JSON. */
  arguments?: JsonObject | string;
  id?: string;
}

export interface ScriptedReply {
  /** A list gives the pieces in which the text is streamed. */
  text?: string | string[];
  reasoning?: string;
  toolCalls?: ScriptedToolCall[];
  usage?: { inputTokens: number; outputTokens: number };
  ending?: WireAnswer['ending'];
  /** Sent in place of the frames that the fields above would make. */
  frames?: JsonObject[];
  /** With `status` or `body` the reply is one plain HTTP answer; an object is sent as JSON. */
  status?: number;
  body?: string | JsonObject;
  contentType?: string;
  /** Nothing is sent, not even the head, until this settles. */
  hold?: Promise<unknown>;
  /** The last frame waits until this settles. */
  holdEnd?: Promise<unknown>;
  /** The pause before each frame. */
  pauseMs?: number;
  /** The connection breaks: `true` in the middle of the stream, `'before-head'` without any answer. */
  cut?: true | 'before-head';
  /** The stream reports this failure in place of its last frame. */
  streamError?: string;
}

/** A bare text is a reply with that text. */
export type Reply = string | ScriptedReply;
export type Responder = (request: ModelRequest, index: number) => Reply | Promise<Reply>;

const PIECE_LENGTH = 16;
const MODEL = 'scripted-model';
/** The other families append their own version to the base address. */
const BASE_PATHS: Partial<Record<ProviderProtocol, string>> = { anthropic: '', ollama: '', cohere: '', bedrock: '' };

/** For `hold` and `holdEnd`. */
export function createGate(): { released: Promise<void>; release(this: void): void } {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  return { released, release };
}

export class ModelService {
  /** The model requests so far, oldest first. */
  readonly requests: ModelRequest[] = [];
  /** The ids that every model list names. */
  models = [MODEL];
  private readonly queue: Reply[] = [];
  private responder: Responder = () => ({ status: 400, body: { error: { message: 'The script has no reply left.' } } });
  private readonly arrivals = new EventEmitter();
  private readonly server = createServer((request, response) => {
    this.serve(request, response).catch((error: unknown) => {
      if (response.headersSent) response.destroy();
      else sendPlain(response, { status: 400, body: `The script failed: ${errorMessage(error)}` });
    });
  });

  private port = 0;

  /** After `close` the service comes back at its old address. */
  async listen(): Promise<void> {
    await once(this.server.listen(this.port, '127.0.0.1'), 'listening');
    this.port = (this.server.address() as AddressInfo).port;
  }

  get origin(): string {
    return `http://127.0.0.1:${this.port}`;
  }

  get baseUrl(): string {
    return `${this.origin}/v1`;
  }

  /** Queued replies are used first, in their order. */
  enqueue(...replies: Reply[]): void {
    this.queue.push(...replies);
  }

  /** Answers whenever the queue is empty. */
  answerWith(responder: Responder): void {
    this.responder = responder;
  }

  /** The request with this index, as soon as it has arrived. */
  async request(index = 0): Promise<ModelRequest> {
    for (;;) {
      const request = this.requests[index];
      if (request) return request;
      await once(this.arrivals, 'request');
    }
  }

  provider(protocol: ProviderProtocol = 'openai-compatible', overrides: Partial<ProviderConfig> = {}): ProviderConfig {
    return {
      id: 'scripted',
      name: '脚本模型',
      protocol,
      baseUrl: this.origin + (BASE_PATHS[protocol] ?? '/v1'),
      model: MODEL,
      selectedModels: [MODEL],
      draftModel: '',
      configured: true,
      custom: true,
      requiresApiKey: false,
      region: 'local',
      contextBudgetTokens: 128_000,
      reasoningTransport: 'auto',
      toolTransport: 'auto',
      visionTransport: 'auto',
      authMode: 'auto',
      ...overrides,
    };
  }

  /** What saves this service as the active provider. */
  providerInput(overrides: Partial<ProviderInput> = {}): ProviderInput {
    const { custom: _custom, region: _region, ...fields } = this.provider(overrides.protocol);
    return { ...fields, activate: true, ...overrides };
  }

  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.server.closeAllConnections();
    await closed;
  }

  private async serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = incoming.url ?? '';
    if (incoming.method === 'GET') return sendPlain(response, { body: modelList(path, this.models) });
    const closed = new Promise<void>((resolve) => response.once('close', resolve));
    const body = asRecord(parseJson(await readText(incoming)));
    const request = describeRequest({ path, headers: incoming.headers, body, closed });
    const index = this.requests.push(request) - 1;
    const queued = this.queue.shift();
    this.arrivals.emit('request');
    const scripted = queued ?? (await this.responder(request, index));
    const reply = typeof scripted === 'string' ? { text: scripted } : scripted;
    await reply.hold;
    if (reply.cut === 'before-head') response.destroy();
    else if (reply.status !== undefined || reply.body !== undefined) sendPlain(response, reply);
    else await sendStream(response, request, index, reply);
  }
}

export async function startModelService(script: Reply[] | Responder = []): Promise<ModelService> {
  const service = new ModelService();
  if (Array.isArray(script)) service.enqueue(...script);
  else service.answerWith(script);
  await service.listen();
  return service;
}

function modelList(path: string, ids: string[]): JsonObject {
  if (path.includes('/foundation-models')) return { modelSummaries: ids.map((modelId) => ({ modelId })) };
  if (path.includes('/api/tags')) return { models: ids.map((name) => ({ name })) };
  return { data: ids.map((id) => ({ id })) };
}

function sendPlain(response: ServerResponse, { status = 200, body = '', contentType }: ScriptedReply): void {
  const isText = typeof body === 'string';
  response.writeHead(status, { 'content-type': contentType ?? (isText ? 'text/plain' : 'application/json') });
  response.end(isText ? body : JSON.stringify(body));
}

function scriptedFrames({ family }: ModelRequest, index: number, reply: ScriptedReply): JsonObject[] {
  const { text = '', reasoning, toolCalls = [], ending, usage = { inputTokens: 100, outputTokens: 20 } } = reply;
  const pieces = Array.isArray(text) ? text : (text.match(new RegExp(`.{1,${PIECE_LENGTH}}`, 'gs')) ?? []);
  const calls = toolCalls.map(({ id, name, arguments: args = {} }, position) => ({
    id: id ?? `call_${index}_${position}`,
    name,
    arguments: typeof args === 'string' ? args : JSON.stringify(args),
  }));
  return WIRES[family].frames({ pieces, reasoning, calls, ending, ...usage });
}

async function sendStream(response: ServerResponse, request: ModelRequest, index: number, reply: ScriptedReply) {
  const wire = WIRES[request.family];
  let frames = reply.frames ?? scriptedFrames(request, index, reply);
  if (reply.streamError !== undefined) frames = frames.with(-1, wire.errorFrame(reply.streamError));
  if (reply.cut) frames = frames.slice(0, Math.ceil(frames.length / 2));
  response.writeHead(200, { 'content-type': wire.contentType });
  for (const [position, frame] of frames.entries()) {
    if (reply.pauseMs) await sleep(reply.pauseMs);
    if (position === frames.length - 1) await reply.holdEnd;
    if (response.destroyed) return;
    response.write(wire.encode(frame));
  }
  if (!reply.cut) return void response.end(wire.trailer);
  // Ending the socket, not the response, leaves the body unfinished. Node sends what was written on the next turn only.
  await sleep(0);
  response.socket?.end();
}
