/*
 * Defines the editable form of an MCP server and the parsers for its text boxes. Lists and
 * key-value pairs are held as raw text while the user types, and are parsed only when the form is
 * turned into input for saving. A stored server is laid over the empty form, so both ways in give
 * the same shape.
 */
import type { McpApprovalMode, McpServerSettings, McpTransport } from '../../../../contracts/extensions.ts';
import { distinct } from '../../../../contracts/values.ts';

export interface McpServerForm {
  /** Absent for a new server. */
  id?: string;
  name: string;
  transport: McpTransport;
  command: string;
  argsText: string;
  workingDirectory: string;
  environmentText: string;
  url: string;
  bearerTokenEnvVar: string;
  headersText: string;
  approvalMode: McpApprovalMode;
  enabledToolsText: string;
  disabledToolsText: string;
  required: boolean;
  startupTimeoutMs: number;
  toolTimeoutMs: number;
}

export function emptyMcpServerForm(): McpServerForm {
  return {
    name: '',
    transport: 'stdio',
    command: '',
    argsText: '',
    workingDirectory: '',
    environmentText: '',
    url: '',
    bearerTokenEnvVar: '',
    headersText: '',
    approvalMode: 'prompt',
    enabledToolsText: '',
    disabledToolsText: '',
    required: false,
    startupTimeoutMs: 10_000,
    toolTimeoutMs: 60_000,
  };
}

/** The environment and the headers start empty: their values never reach a page. */
export function mcpServerToForm(server: McpServerSettings): McpServerForm {
  const { id, name, transport, approvalMode, required, startupTimeoutMs, toolTimeoutMs } = server;
  // The empty form comes first so that the later fields override it. Lists are joined with one
  // item per line, which the parsers split again.
  return {
    ...emptyMcpServerForm(),
    id,
    name,
    transport,
    approvalMode,
    required,
    startupTimeoutMs,
    toolTimeoutMs,
    command: server.command ?? '',
    workingDirectory: server.workingDirectory ?? '',
    url: server.url ?? '',
    bearerTokenEnvVar: server.bearerTokenEnvVar ?? '',
    argsText: server.args.join('\n'),
    enabledToolsText: server.enabledTools.join('\n'),
    disabledToolsText: server.disabledTools.join('\n'),
  };
}

/** For arguments, which may hold commas and may repeat. */
export function parseLines(text: string): string[] {
  return text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
}

export function parseListText(text: string): string[] {
  // Commas become line breaks before splitting, so 'a, b\nb,,c' gives a, b and c: blanks drop out
  // and the repeat is removed.
  return distinct(parseLines(text.replaceAll(',', '\n')));
}

/**
 * Throws on the first bad line, so no partial record is returned. If a key occurs twice, the later
 * line wins.
 */
export function parseKeyValueLines(text: string): Record<string, string> {
  return Object.fromEntries(
    parseLines(text).map((line) => {
      // Splits at the first sign only, so 'NAME=a=b' gives the key NAME and the value 'a=b'.
      const sign = line.indexOf('=');
      // Covers both a missing sign (-1) and an empty key (0), as in '=x'.
      if (sign < 1) throw new Error(`“${line}”应使用 KEY=VALUE 格式`);
      return [line.slice(0, sign).trim(), line.slice(sign + 1)];
    }),
  );
}
