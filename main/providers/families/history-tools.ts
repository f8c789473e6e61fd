import type { AgentToolDefinition } from '../../../contracts/tools.ts';
import { asText, distinct } from '../../../contracts/values.ts';

/** Stands for the tools of earlier calls, where a service wants them declared although none is on offer. */
export function historyTools(calledNames: unknown[]): AgentToolDefinition[] {
  const parameters = { type: 'object', properties: {} };
  return distinct(calledNames.map(asText))
    .filter(Boolean)
    .map((name) => ({ name, description: '仅用于解释历史记录；本轮不得调用。', parameters }));
}
