import type { McpServerInput } from '../../../../contracts/extensions.ts';
import { type McpServerForm, parseKeyValueLines, parseLines, parseListText } from './mcp-server-form.ts';

/** A blank box of secrets sends nothing, so that the stored values stay. */
const secretsIn = (text: string) => (text.trim() ? parseKeyValueLines(text) : undefined);

/** An emptied working folder or bearer variable is sent as empty text, which clears it. */
export function serverInput(form: McpServerForm): McpServerInput {
  const { id, name, transport, approvalMode, required, startupTimeoutMs, toolTimeoutMs } = form;
  const target =
    transport === 'stdio'
      ? { command: form.command, args: parseLines(form.argsText), workingDirectory: form.workingDirectory }
      : { url: form.url, bearerTokenEnvVar: form.bearerTokenEnvVar };
  return {
    id,
    name,
    transport,
    ...target,
    environment: secretsIn(form.environmentText),
    headers: secretsIn(form.headersText),
    approvalMode,
    enabledTools: parseListText(form.enabledToolsText),
    disabledTools: parseListText(form.disabledToolsText),
    required,
    startupTimeoutMs,
    toolTimeoutMs,
  };
}
