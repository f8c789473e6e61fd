import type { AppSettings, ProviderProtocol } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { isRecord, type JsonObject } from '../../../contracts/values.ts';
import type { VerifiedAgentPlaybookEntry } from '../learning/playbook-entry.ts';
import type { AgentReliabilitySnapshot } from '../learning/reliability.ts';
import { isInteger } from '../stored-values.ts';

export const STORE_VERSION = 11;
const OLDEST_STORE_VERSION = 2;

/** A provider's own items of one answer, sealed. Records are replaced, never changed. */
export type ProviderContinuation = Readonly<{
  assistantMessageId: string;
  providerId: string;
  model: string;
  protocol: ProviderProtocol;
  encryptedPayload: string;
  itemCount: number;
  createdAt: string;
}>;

/** By task id; a task has an entry only while it has a record. */
export type ResponseContinuations = Record<string, ProviderContinuation[]>;

export interface StoreData {
  version: typeof STORE_VERSION;
  settings: AppSettings;
  /** The most recently updated first. */
  tasks: Task[];
  responseContinuations: ResponseContinuations;
  agentReliability: AgentReliabilitySnapshot;
  verifiedAgentPlaybook: VerifiedAgentPlaybookEntry[];
}

/** A document of any supported version, before it is read. */
export interface StoredDocument extends JsonObject {
  settings: JsonObject;
  tasks: unknown[];
}

export function isSupportedStoreShape(value: unknown): value is StoredDocument {
  if (!isRecord(value) || !isInteger(value.version)) return false;
  const isKnownVersion = value.version >= OLDEST_STORE_VERSION && value.version <= STORE_VERSION;
  return isKnownVersion && isRecord(value.settings) && Array.isArray(value.tasks);
}
