const HEADERS_FOR_ANY_ORIGIN = ['accept', 'accept-language', 'user-agent'];

/** Where a response sends its client, if anywhere. */
export function redirectTarget({ status, headers }: Response, base: string): URL | undefined {
  const location = status >= 300 && status < 400 && headers.get('location');
  if (!location) return undefined;
  // A header arrives as one character a byte, and sites write Chinese addresses into it as plain UTF-8.
  return new URL(
    location.replace(/[\x80-\xff]/g, (byte) => `%${byte.charCodeAt(0).toString(16).toUpperCase()}`),
    base,
  );
}

/** Keys travel in bodies and in headers of their own; another origin gets neither. */
export function headersForOtherOrigin(headers: Iterable<[string, string]>): Record<string, string> {
  return Object.fromEntries([...headers].filter(([name]) => HEADERS_FOR_ANY_ORIGIN.includes(name)));
}
