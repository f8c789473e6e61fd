// The items with which a provider continues a conversation exactly. They are kept sealed and never leave main.

import { PROVIDER_PROTOCOLS, type ProviderProtocol } from '../../contracts/settings.ts';
import type { Task } from '../../contracts/task.ts';
import { asRecord, isRecord, type JsonObject, oneOf, parseJson, trimmedText } from '../../contracts/values.ts';
import type { SecretStore } from '../base/secret-store.ts';
import type { ProviderContinuation, ResponseContinuations } from './document/store-data.ts';
import { boundedInteger, compareTimes, now, readRecords, timeOr } from './stored-values.ts';
import { unseal } from './unseal.ts';

/**
 * Counted in UTF-8 bytes of the JSON text before sealing. Saving throws above this size and does
 * not cut the text short, because half a list of items could not continue a conversation.
 */
const MAX_PLAIN_BYTES = 96 * 1024 * 1024;
/**
 * Checked on load, in characters of the sealed text. A longer payload makes its record disappear
 * and does not fail the load.
 */
const MAX_SEALED_LENGTH = 128_000_000;
/** Beyond this the document could outgrow the longest text that can be read back. */
const MAX_TOTAL_SEALED_LENGTH = 200_000_000;
const MAX_ITEM_COUNT = 100_000;
const MAX_MODEL_LENGTH = 240;

export interface ContinuationSource {
  providerId: string;
  model: string;
  protocol: ProviderProtocol;
}

/**
 * The items are typed as unknown because they come from a provider; saveContinuation checks that
 * each is an object before it seals them.
 */
export interface ContinuationInput extends ContinuationSource {
  taskId: string;
  assistantMessageId: string;
  items: readonly unknown[];
}

/**
 * The single place that assigns or deletes a task's entry after filtering, so a task without
 * records leaves no empty list behind.
 */
function setRecords(continuations: ResponseContinuations, taskId: string, records: ProviderContinuation[]): void {
  if (records.length > 0) continuations[taskId] = records;
  else delete continuations[taskId];
}

/** Keeps the newest records that fit into the total. */
export function dropOldestContinuations(continuations: ResponseContinuations, limit = MAX_TOTAL_SEALED_LENGTH): void {
  // `flat` builds a new array, so the sort below does not reorder the lists of the tasks.
  const records = Object.values(continuations).flat();
  let total = records.reduce((sum, record) => sum + record.encryptedPayload.length, 0);
  if (total <= limit) return;
  const dropped = new Set<ProviderContinuation>();
  // Oldest first, across all tasks, until the rest fits. With a limit of 100 and lengths 50, 40
  // and 30 from old to new, the total is 120; dropping the 50 leaves 70, and the other two stay.
  for (const record of records.sort((a, b) => compareTimes(a.createdAt, b.createdAt))) {
    if (total <= limit) break;
    total -= record.encryptedPayload.length;
    dropped.add(record);
  }
  for (const [taskId, ofTask] of Object.entries(continuations)) {
    // Matched by object identity, not by message id. The lists are new but the kept records are
    // the same objects, so DocumentText can go on using the text it holds for them.
    const kept = ofTask.filter((record) => !dropped.has(record));
    setRecords(continuations, taskId, kept);
  }
}

/** The answers that a later turn can still build on. */
function usableAnswerIds(task: Task): Set<string> {
  // A task without a summary gives undefined here, which makes an empty set.
  const compactedIds = new Set(task.contextSummary?.compactedMessageIds);
  const answers = task.messages.filter(
    ({ id, role, content, status = 'completed' }) =>
      role === 'assistant' && status === 'completed' && content.trim() && !compactedIds.has(id),
  );
  return new Set(answers.map((answer) => answer.id));
}

/** False when there is nothing to store, or nothing to seal it with. */
export function saveContinuation(
  continuations: ResponseContinuations,
  task: Task,
  { assistantMessageId, providerId, model, protocol, items }: ContinuationInput,
  secrets: SecretStore,
): boolean {
  const hasAnswer = task.messages.some(({ id, role }) => id === assistantMessageId && role === 'assistant');
  // These cases return before anything is changed, so the records that the task already has stay
  // as they are.
  if (!hasAnswer || !secrets.available() || !Array.isArray(items) || items.length === 0) return false;
  if (!items.every(isRecord)) throw new Error('模型原生续接项格式无效。');
  const text = JSON.stringify(items);
  if (Buffer.byteLength(text) > MAX_PLAIN_BYTES) {
    throw new Error('模型原生续接状态超过 96 MiB 安全上限，请先压缩任务上下文。');
  }
  // Sealing comes before the assignment below. If it throws, the earlier records are still in
  // place.
  const encryptedPayload = secrets.seal(text);
  const keptIds = usableAnswerIds(task);
  // Removing the answer's own id lets the new record replace an earlier one of the same answer.
  // The new record is added without regard to this set, so the answer may still be unfinished at
  // this point.
  keptIds.delete(assistantMessageId);
  continuations[task.id] = [
    ...(continuations[task.id] ?? []).filter((record) => keptIds.has(record.assistantMessageId)),
    { assistantMessageId, providerId, model, protocol, encryptedPayload, itemCount: items.length, createdAt: now() },
  ];
  dropOldestContinuations(continuations);
  return true;
}

/** The items by assistant message id. Records that can't be opened here are skipped. */
export function openContinuations(
  records: readonly ProviderContinuation[],
  { providerId, model, protocol }: ContinuationSource,
  secrets: SecretStore,
): Map<string, JsonObject[]> {
  const itemsByAnswer = new Map<string, JsonObject[]>();
  for (const record of records) {
    // Items are handed back just to the provider, model and protocol that produced them. After a
    // switch to another model the map simply lacks those answers.
    if (record.providerId !== providerId || record.model !== model || record.protocol !== protocol) continue;
    const items = parseJson(unseal(secrets, record.encryptedPayload) ?? '');
    if (Array.isArray(items) && items.every(isRecord)) itemsByAnswer.set(record.assistantMessageId, items);
  }
  return itemsByAnswer;
}

/** Gives a fork the records of the answers that it copied; `copiedIds` maps the source's message ids to its own. */
export function copyContinuations(
  continuations: ResponseContinuations,
  sourceTaskId: string,
  forkId: string,
  copiedIds: ReadonlyMap<string, string>,
): void {
  // An answer that the fork did not copy has no id in the map, and its record is left out. The
  // payload is copied in its sealed form, so no secret store is needed.
  const copies = (continuations[sourceTaskId] ?? []).flatMap((record) => {
    const assistantMessageId = copiedIds.get(record.assistantMessageId);
    // With a new time the copies count as recent, so under the total limit older records go before
    // them.
    return assistantMessageId ? [{ ...record, assistantMessageId, createdAt: now() }] : [];
  });
  setRecords(continuations, forkId, copies);
  dropOldestContinuations(continuations);
}

function readContinuation(stored: JsonObject, answerIds: Set<string>): ProviderContinuation | undefined {
  const record: ProviderContinuation = {
    assistantMessageId: trimmedText(stored.assistantMessageId),
    providerId: trimmedText(stored.providerId),
    model: trimmedText(stored.model, MAX_MODEL_LENGTH),
    protocol: oneOf(PROVIDER_PROTOCOLS, stored.protocol, 'openai-responses'),
    encryptedPayload: trimmedText(stored.encryptedPayload),
    itemCount: boundedInteger(stored.itemCount, 0, MAX_ITEM_COUNT),
    createdAt: timeOr(stored.createdAt, now()),
  };
  const { assistantMessageId, providerId, model, encryptedPayload } = record;
  // A record is useless without its answer, provider, model or payload, so one missing part drops
  // it. An unknown protocol is replaced above and does not drop the record.
  const isWhole = answerIds.has(assistantMessageId) && providerId && model && encryptedPayload;
  return isWhole && encryptedPayload.length <= MAX_SEALED_LENGTH ? record : undefined;
}

export function readContinuations(value: unknown, tasks: Task[]): ResponseContinuations {
  const tasksById = new Map(tasks.map((task) => [task.id, task]));
  const continuations: ResponseContinuations = {};
  for (const [taskId, stored] of Object.entries(asRecord(value))) {
    // A task id that is not among `tasks` gets no answer ids. All its records then fail the check,
    // and setRecords leaves no entry for it.
    const messages = tasksById.get(taskId)?.messages ?? [];
    // The role alone decides here, unlike in usableAnswerIds. Records of compacted or unfinished
    // answers survive a load and go at the next save for that task.
    const answerIds = new Set(messages.filter(({ role }) => role === 'assistant').map(({ id }) => id));
    const records = readRecords(stored, (record) => readContinuation(record, answerIds));
    setRecords(continuations, taskId, records);
  }
  dropOldestContinuations(continuations);
  return continuations;
}
