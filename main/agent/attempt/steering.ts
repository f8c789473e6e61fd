// Messages that the user sends into a running turn are taken at the boundaries between model and tools.

import type { SteeringMessage } from '../../tools/agent-tools.ts';
import { writeCheckpoint } from '../journal-entries.ts';
import { additionalInstructions } from '../instructions/additional-instructions.ts';
import { collectWebUrls } from '../retrieval/page-addresses.ts';
import type { Attempt, Round } from './attempt.ts';
import { namesToShow, offerTools } from './offered-tools.ts';
import { MAX_TOOL_ROUNDS } from './round-limit.ts';

export type SteeringBoundary = 'model-response' | 'model-to-tool' | 'tool-stage' | 'tool-results';

/** The caller puts a claimed message into the conversation. One that no round could follow stays in the queue. */
export async function claimSteering(
  attempt: Attempt,
  round: Round,
  boundary: SteeringBoundary,
): Promise<SteeringMessage | undefined> {
  const { run } = attempt;
  const message = canAnotherRoundFollow(attempt, round) ? await run.services.consumeSteering?.() : undefined;
  if (!message) return undefined;
  run.steeringPrompts.push(message.prompt);
  collectWebUrls(message.prompt, attempt.authorizedWebPageUrls);
  await offerMoreTools(attempt);
  writeCheckpoint(run, 'active-steering-consumed', { messageId: message.id, round: round.number, boundary });
  return message;
}

/** What the user adds may need other tools than the request did, or turn small talk into work. */
async function offerMoreTools(attempt: Attempt): Promise<void> {
  const { run, tools } = attempt;
  if (tools.supportsTools) {
    for (const name of namesToShow(attempt, tools.builtInNames)) tools.shownNames.add(name);
    return;
  }
  const offered = { ...attempt, tools: await offerTools(attempt) };
  if (!offered.tools.supportsTools) return;
  Object.assign(attempt, {
    tools: offered.tools,
    additionalInstructions: additionalInstructions(run.prepared, offered),
  });
}

function canAnotherRoundFollow({ run }: Attempt, round: Round): boolean {
  const used = run.budget.snapshot();
  // Spent network bytes fail only the calls that need more of them.
  const isSpent = used.exhausted !== undefined && used.exhausted !== 'network-bytes';
  const hasRoom = used.modelRequests < used.maxModelRequests && used.elapsedMs < used.maxWallClockMs;
  return round.number < MAX_TOOL_ROUNDS && hasRoom && !isSpent;
}
