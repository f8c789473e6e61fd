import type { JsonObject } from '../../../contracts/values.ts';

/** A thousand characters without a blank or a mark are no prose. */
const ENCODED_FILE = /^(?:data:[^,]{1,100},)?[\w+/]{1000}/;

/** The request as JSON text, without its images and documents: no service counts those by their letters. */
export function requestText(body: JsonObject): string {
  return JSON.stringify(body, (_name, value: unknown) =>
    typeof value === 'string' && value.length > 1_000 && ENCODED_FILE.test(value) ? '' : value,
  );
}
