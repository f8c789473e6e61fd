// What a test wants to know of a model request, whichever API family carried it.

import type { IncomingHttpHeaders } from 'node:http';
import { asList, asRecord, asText, type JsonObject } from '../../contracts/values.ts';
import type { WireFamily } from './model-frames.ts';

export interface ModelRequest {
  family: WireFamily;
  path: string;
  headers: IncomingHttpHeaders;
  body: JsonObject;
  system: string;
  /** The conversation in the family's own shape, without the system text. */
  messages: JsonObject[];
  toolNames: string[];
  /** The text of the last user message that has any. */
  lastUserText: string;
  /** The outputs of all tool results in the conversation, oldest first. */
  toolResults: string[];
  /** Settles when the reply has ended or the client has hung up. */
  closed: Promise<void>;
}

const FAMILY_PATHS: [RegExp, WireFamily][] = [
  [/\/responses$/, 'responses'],
  [/\/messages$/, 'anthropic'],
  [/:streamGenerateContent/, 'google'],
  [/\/api\/chat$/, 'ollama'],
  [/\/v2\/chat$/, 'cohere'],
  [/\/converse-stream$/, 'bedrock'],
];

const records = (value: unknown) => asList(value).map(asRecord);
const textOf = (content: unknown) =>
  asText(content) ||
  records(content)
    .map((part) => asText(part.text))
    .join('');
const jsonText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

function toolResultsOf(message: JsonObject): string[] {
  if (message.type === 'function_call_output') return [asText(message.output)];
  const parts = records(message.content ?? message.parts);
  if (message.role === 'tool') return [asText(message.content) || asText(asRecord(parts[0]?.document).data)];
  return parts.flatMap((part) => {
    if (part.type === 'tool_result') return [asText(part.content)];
    if (part.functionResponse) return [jsonText(asRecord(asRecord(part.functionResponse).response).result)];
    return records(asRecord(part.toolResult).content).map((block) => jsonText(block.text ?? block.json));
  });
}

function toolNamesOf(body: JsonObject): string[] {
  return records(body.tools ?? asRecord(body.toolConfig).tools)
    .flatMap((tool) => records(tool.functionDeclarations ?? [tool.function ?? tool.toolSpec ?? tool]))
    .map((tool) => asText(tool.name));
}

export function describeRequest(request: Pick<ModelRequest, 'path' | 'headers' | 'body' | 'closed'>): ModelRequest {
  const { path, body } = request;
  const all = records(body.messages ?? body.input ?? body.contents);
  const messages = all.filter((message) => message.role !== 'system');
  const systemMessage = all.find((message) => message.role === 'system');
  const userTexts = messages
    .filter(({ role }) => role === 'user')
    .map(({ content, parts }) => textOf(content ?? parts));
  return {
    ...request,
    family: FAMILY_PATHS.find(([pattern]) => pattern.test(path))?.[1] ?? 'chat',
    system: textOf(
      body.instructions ?? body.system ?? systemMessage?.content ?? asRecord(body.systemInstruction).parts,
    ),
    messages,
    toolNames: toolNamesOf(body),
    lastUserText: userTexts.findLast(Boolean) ?? '',
    toolResults: messages.flatMap(toolResultsOf),
  };
}
