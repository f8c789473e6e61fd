/*
 * Estimates the tokens of a list of messages: those of each text, plus 6 per message.
 */
import type { HistoryMessage } from '../../../contracts/run.ts';
import { estimateTextTokens } from '../../../contracts/token-estimate.ts';

export { estimateTextTokens };

const TOKENS_PER_MESSAGE = 6;

export function messageTokens(messages: readonly Pick<HistoryMessage, 'content'>[]): number {
  return messages.reduce((sum, { content }) => sum + estimateTextTokens(content) + TOKENS_PER_MESSAGE, 0);
}
