const MASK = '[已隐藏]';
/** Shorter ones are placeholders such as "ollama", and would be found in ordinary text. */
const MIN_SECRET_LENGTH = 8;
const RECOGNISED_START_LENGTH = 12;

function withoutSecret(text: string, secret: string): string {
  const start = secret.slice(0, RECOGNISED_START_LENGTH);
  if (!text.includes(start)) return text;
  const rest = secret.slice(start.length);
  const [head = '', ...tails] = text.split(start);
  const afterQuotation = (tail: string) => {
    let length = 0;
    while (length < rest.length && tail[length] === rest[length]) length++;
    return tail.slice(length);
  };
  return [head, ...tails.map(afterQuotation)].join(MASK);
}

/** Hides the secrets that an outside text quotes, also where the quotation was cut short. */
export function withoutSecrets(text: string, secrets: readonly string[]): string {
  return secrets.filter(({ length }) => length >= MIN_SECRET_LENGTH).reduce(withoutSecret, text);
}

/** The same error, so that its class and marks stay. */
export function errorWithoutSecrets(error: unknown, secrets: readonly string[]): unknown {
  if (!(error instanceof Error)) return error;
  for (const member of ['message', 'stack'] as const) {
    // Defined, not assigned: the platform's own errors have only a getter.
    const value = withoutSecrets(error[member] ?? '', secrets);
    Object.defineProperty(error, member, { value, writable: true, configurable: true });
  }
  return error;
}
