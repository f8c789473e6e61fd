import type { JsonObject } from '../../../contracts/values.ts';

const ANSWER_TOKENS = 16_384;
const THOUGHTFUL_ANSWER_TOKENS = 32_000;

/** What a Claude model thinks counts as output, and must leave room for the answer. */
export function claudeOutputLimit(fields: JsonObject | undefined): number {
  return fields?.thinking ? THOUGHTFUL_ANSWER_TOKENS : ANSWER_TOKENS;
}
