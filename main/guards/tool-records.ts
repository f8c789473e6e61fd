// How the guards read what a tool was given and what it returned.

import type { ToolCall, ToolResult } from '../../contracts/tools.ts';
import { asRecord, type JsonObject, parseJson } from '../../contracts/values.ts';

export type CallRequest = Pick<ToolCall, 'name' | 'arguments'>;

export function parsedArguments(call: CallRequest): JsonObject {
  return asRecord(parseJson(call.arguments));
}

export function parsedOutput(result: Pick<ToolResult, 'output'>): JsonObject {
  return asRecord(parseJson(result.output));
}

/** A path in the form in which two spellings of it are equal; never for opening a file. */
export function comparablePath(path: string): string {
  return path.trim().replaceAll('\\', '/').replace(/^\.\//, '').replace(/\/+/g, '/').toLowerCase();
}
