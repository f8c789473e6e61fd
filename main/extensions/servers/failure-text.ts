// What is told of a server that fails. Its own words can be long, and can quote the credentials that it was given.

import { errorMessage } from '../../../contracts/errors.ts';
import { withoutSecrets } from '../../base/secret-quotes.ts';
import { networkErrorLabel } from '../../providers/provider-network.ts';
import type { McpServerConfig } from './server-config.ts';
import { credentialsOf } from './server-secrets.ts';

const MAX_MESSAGE_CHARS = 2_000;
const MAX_STDERR_CHARS = 500;

/** The same error, so that its class and marks stay. */
export function withShortMessage(error: unknown): unknown {
  if (error instanceof Error && error.message.length > MAX_MESSAGE_CHARS) {
    Object.defineProperty(error, 'message', { value: error.message.slice(0, MAX_MESSAGE_CHARS) });
  }
  return error;
}

/** The process's last words, or the network's own code, say more than "closed" or "fetch failed". */
export function startFailure(error: unknown, config: McpServerConfig, stderr = ''): string {
  const message = withoutSecrets(errorMessage(error), credentialsOf(config));
  const lastWords = stderr.trim().slice(-MAX_STDERR_CHARS);
  if (lastWords) return `${message.slice(0, MAX_MESSAGE_CHARS - MAX_STDERR_CHARS - 1)}\n${lastWords}`;
  const label = networkErrorLabel(error);
  return /^[A-Z0-9_]+$/.test(label) && !message.includes(label) ? `${message}（${label}）` : message;
}
