// Daily counts of how often runs were blocked, failed or recovered. They hold no content and never leave the machine.

import { asRecord, asText, isOneOf, type JsonObject, oneOf } from '../../../contracts/values.ts';
import { boundedInteger, compareTimes, DAY_MS, isTime, MAX_COUNT, readRecords } from '../stored-values.ts';

const RETENTION_DAYS = 90;
/**
 * Buckets are kept per date and platform, so this leaves room for four platforms on each of 90
 * days.
 */
const MAX_DAY_BUCKETS = 360;

/**
 * These names are parts of the stored keys, which are split at colons, so none may contain one.
 * Counts under a name removed from the lists are dropped at the next read.
 */
const agentReliabilityStages = ['planning', 'retrieval', 'execution', 'audit', 'recovery', 'provider'] as const;
const agentReliabilityCategories = [
  'retrieval-plan',
  'falsification-gap',
  'evidence-calibration',
  'execution-plan',
  'verification-debt',
  'scientific-claim',
  'collaboration-consensus',
  'timeout',
  'approval',
  'missing-path',
  'attachment-authorization',
  'tool-loop',
  'provider',
  'other',
] as const;
const agentReliabilityOutcomes = ['blocked', 'failed', 'recovered'] as const;

/**
 * Without a valid time in "at", the event counts for the present day.
 */
export interface AgentReliabilityEvent {
  stage: (typeof agentReliabilityStages)[number];
  category: (typeof agentReliabilityCategories)[number];
  outcome: (typeof agentReliabilityOutcomes)[number];
  at?: string;
}

interface DayBucket {
  /** The UTC date. */
  date: string;
  platform: 'darwin' | 'win32' | 'linux' | 'other';
  /** By "stage:category:outcome". */
  counts: Record<string, number>;
}

export interface AgentReliabilitySnapshot {
  version: 1;
  retentionDays: typeof RETENTION_DAYS;
  localOnly: true;
  containsRawContent: false;
  days: DayBucket[];
}

export function freshAgentReliabilitySnapshot(): AgentReliabilitySnapshot {
  return { version: 1, retentionDays: RETENTION_DAYS, localOnly: true, containsRawContent: false, days: [] };
}

function normalizedReliabilityPlatform(platform: unknown): DayBucket['platform'] {
  return oneOf(['darwin', 'win32', 'linux'], platform, 'other');
}

/**
 * Serves new events and stored keys alike. A key with fewer than three parts leaves an undefined
 * one, which is in none of the lists.
 */
function isKnownEvent([stage, category, outcome]: string[]): boolean {
  return (
    isOneOf(agentReliabilityStages, stage) &&
    isOneOf(agentReliabilityCategories, category) &&
    isOneOf(agentReliabilityOutcomes, outcome)
  );
}

/** A day stays while any part of it lies inside the window. */
function readDay(stored: JsonObject): DayBucket | undefined {
  const date = asText(stored.date);
  // The end of the day is compared: at noon UTC on 10 April of a common year the window opens at
  // noon on 10 January, so 10 January stays and 9 January goes. An unparsable date gives NaN,
  // which fails the comparison.
  const isRecent = Date.parse(`${date}T23:59:59.999Z`) >= Date.now() - RETENTION_DAYS * DAY_MS;
  if (!/^\d{4}-\d\d-\d\d$/.test(date) || !isRecent) return undefined;
  const counts = Object.entries(asRecord(stored.counts))
    .map(([key, count]) => [key, boundedInteger(count)] as const)
    .filter(([key, count]) => count > 0 && isKnownEvent(key.split(':')));
  // A day whose counts were all zero or unknown is not worth a bucket.
  if (counts.length === 0) return undefined;
  return { date, platform: normalizedReliabilityPlatform(stored.platform), counts: Object.fromEntries(counts) };
}

export function normalizedAgentReliabilitySnapshot(value: unknown): AgentReliabilitySnapshot {
  // Oldest first, so that the slice below drops the oldest buckets.
  const days = readRecords(asRecord(value).days, readDay).sort((a, b) => compareTimes(a.date, b.date));
  return { ...freshAgentReliabilitySnapshot(), days: days.slice(-MAX_DAY_BUCKETS) };
}

/**
 * The counting is done on the buckets that normalization builds anew, so the snapshot passed in
 * keeps its counts.
 */
export function withReliabilityEvent(
  snapshot: AgentReliabilitySnapshot,
  { stage, category, outcome, at }: AgentReliabilityEvent,
  processPlatform: string,
): AgentReliabilitySnapshot {
  if (!isKnownEvent([stage, category, outcome])) throw new Error('智能体可靠性事件分类无效。');
  // toISOString gives the UTC date, as readDay expects: an event at 23:30 two hours behind UTC
  // belongs to the next day.
  const date = new Date(isTime(at) ? at : Date.now()).toISOString().slice(0, 10);
  const platform = normalizedReliabilityPlatform(processPlatform);
  const { days } = normalizedAgentReliabilitySnapshot(snapshot);
  const day = days.find((bucket) => bucket.date === date && bucket.platform === platform) ?? {
    date,
    platform,
    counts: {},
  };
  if (!days.includes(day)) days.push(day);
  const key = `${stage}:${category}:${outcome}`;
  // A key not seen before starts from 0, and a full counter stays at MAX_COUNT.
  day.counts[key] = Math.min(MAX_COUNT, (day.counts[key] ?? 0) + 1);
  // Normalizing again sorts a new bucket into place and drops it if the event's time lies before
  // the window.
  return normalizedAgentReliabilitySnapshot({ days });
}
