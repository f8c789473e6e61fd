// What a server says is shown, stored and sent to the model, so the credentials that it was given are taken out of it.

import { isAbsolute } from 'node:path';
import type { JsonObject } from '../../../contracts/values.ts';
import { withoutSecrets } from '../../base/secret-quotes.ts';
import type { McpServerConfig } from './server-config.ts';

/** Other values are settings such as a folder or a region, which results have every reason to mention. */
const CREDENTIAL_NAME = /key|token|secret|passw|authorization|cookie/i;

export function credentialsOf({ environment, headers, bearerTokenEnvVar }: McpServerConfig): string[] {
  const given = [...Object.entries(environment), ...Object.entries(headers)]
    .filter(([name, value]) => CREDENTIAL_NAME.test(name) && !isAbsolute(value))
    .map(([, value]) => value.replace(/^(Bearer|Basic|Token) +/i, ''));
  const token = bearerTokenEnvVar && process.env[bearerTokenEnvVar];
  return token ? [...given, token] : given;
}

/** In its place: a copy of a long answer would hold the event loop for longer than reading it did. */
function hideInMembers(holder: object, credentials: string[]): void {
  for (const key in holder) {
    const value: unknown = Reflect.get(holder, key);
    if (typeof value === 'string') Reflect.set(holder, key, withoutSecrets(value, credentials));
    else if (typeof value === 'object' && value !== null) hideInMembers(value, credentials);
  }
}

export function answerWithoutCredentials(answer: JsonObject, credentials: string[]): JsonObject {
  if (credentials.length > 0) hideInMembers(answer, credentials);
  return answer;
}
