import { appendActiveSteeringTurn, providerInputState } from '../../providers/provider-conversation.ts';
import type { AttemptConversation, AttemptSetup } from './attempt.ts';

/** The conversation before round 0: with the visual content, or with the notice that stands in its place. */
export function openConversation({ run, provider, visual }: AttemptSetup, textOnlyNotice: string): AttemptConversation {
  const visionFallback = textOnlyNotice !== '';
  const multimodalEnabled = visual.records.length > 0 && !visionFallback;
  const opened: AttemptConversation = {
    conversation: providerInputState(run.prepared, provider, visual, multimodalEnabled, textOnlyNotice),
    responseTurnItems: [],
    multimodalEnabled,
    visionFallback,
  };
  for (const prompt of run.steeringPrompts) {
    appendActiveSteeringTurn(provider.protocol, opened.conversation, prompt, opened.responseTurnItems);
  }
  return opened;
}
