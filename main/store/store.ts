// The one owner of tasks, settings, model providers and what the agent has learnt.

export type { ContinuationInput } from './continuations.ts';
export { copyJson } from './copy-json.ts';
export type { StoreData } from './document/store-data.ts';
export { playbookContextTerms, playbookTaskText } from './learning/context-terms.ts';
export {
  type PlaybookOutcome,
  playbookUtility,
  VERIFIED_AGENT_PLAYBOOK_POLICY_VERSION,
  type VerifiedAgentPlaybookEntry,
} from './learning/playbook-entry.ts';
export type { SelectedPlaybookEntry } from './learning/playbook-selection.ts';
export type { AgentReliabilityEvent, AgentReliabilitySnapshot } from './learning/reliability.ts';
export { defaultLocalVisionSettings, normalizedLocalVisionSettings } from './settings/local-vision.ts';
export { belongsToFolder, isSameFolder, pathIsWithin } from './settings/projects.ts';
export type { ProviderVaultRecord } from './settings/provider-keys.ts';
export { providerDefaults } from '../../contracts/provider-presets.ts';
export { now } from './stored-values.ts';
export { localEnvironment, MAX_TITLE_LENGTH } from './tasks/new-task.ts';
export { normalizeProfessionalProfile } from './tasks/professional-profile.ts';
export type { QueueEntry } from './tasks/run-queue.ts';
export { interruptRun } from './tasks/run-recovery.ts';
export { normalizedTaskControlVerification } from './tasks/task-control.ts';
export { STORE_FILE, type StoreOptions, VeskStore } from './vesk-store.ts';
