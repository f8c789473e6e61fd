// Puts a reasoning plan into a request, and takes it out again when the service refuses it.

import type { ReasoningEffort, Verbosity } from '../../../contracts/task.ts';
import { asRecord, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { isFieldRefusal } from '../provider-errors.ts';
import { nativeToolCapabilityKey } from './native-tool-support.ts';
import { chooseReasoningPlan, type NativeReasoningPlan, type ReasoningProvider } from './reasoning-plans.ts';

/**
 * Re-exported so that callers of these functions can take the plan type from the same module.
 */
export type { NativeReasoningPlan };

/** Kept until the application restarts. */
const rejectedReasoningProfiles = new Set<string>();

/**
 * The profile is part of the key, so a refusal of one profile leaves the provider's other profiles
 * usable.
 */
const rejectionKey = (provider: ReasoningProvider, { profile }: NativeReasoningPlan) =>
  `${nativeToolCapabilityKey(provider)}\n${profile}`;

/**
 * `undefined` covers two cases alike: no plan fits the provider and effort, or the fitting plan's
 * profile was refused earlier. No substitute plan is looked for in the second case.
 */
export function nativeReasoningPlan(
  provider: ReasoningProvider,
  effort: ReasoningEffort,
  verbosity: Verbosity,
): NativeReasoningPlan | undefined {
  const plan = chooseReasoningPlan(provider, effort, verbosity);
  return plan && !rejectedReasoningProfiles.has(rejectionKey(provider, plan)) ? plan : undefined;
}

/**
 * Later calls of `nativeReasoningPlan` that arrive at the same key get no plan. Recording the same
 * refusal twice changes nothing.
 */
export function rememberNativeReasoningRejection(provider: ReasoningProvider, plan: NativeReasoningPlan): void {
  rejectedReasoningProfiles.add(rejectionKey(provider, plan));
}

/**
 * Where both sides hold a record the members are merged, otherwise the patch wins. A body of `{
 * generationConfig: { topK: 1 } }` patched with a `thinkingConfig` under `generationConfig` keeps
 * its `topK`.
 */
function deepMerge(target: JsonObject, patch: JsonObject): JsonObject {
  const merged = { ...target };
  for (const [name, value] of Object.entries(patch)) {
    const current = merged[name];
    // The clone keeps the body from sharing nested objects with the plan, so a later change to one
    // can't reach the other.
    merged[name] = isRecord(value) && isRecord(current) ? deepMerge(current, value) : structuredClone(value);
  }
  return merged;
}

/**
 * Without a plan the same body object comes back, not a copy.
 */
export function applyNativeReasoningPlan(body: JsonObject, plan: NativeReasoningPlan | undefined): JsonObject {
  return plan ? deepMerge(body, plan.patch) : body;
}

/**
 * The detail is lowercased but the tokens are not, so a token with a capital letter would not
 * match.
 */
function mentionsAny(detail: string, tokens: string[]): boolean {
  const words = detail.toLowerCase();
  return tokens.some((token) => words.includes(token));
}

export function isNativeReasoningRejection(
  status: number | undefined,
  detail: string,
  plan?: NativeReasoningPlan,
): boolean {
  return plan !== undefined && isFieldRefusal(status, detail) && mentionsAny(detail, plan.rejectionTokens);
}

/** Copies only the objects along the path: a body may hold megabytes of images. */
function withoutPath(body: JsonObject, [name = '', ...deeper]: string[]): JsonObject {
  const { [name]: member, ...rest } = body;
  if (!deeper.length) return rest;
  // A missing or non-record parent ends the walk and returns the body as it is. A parent that
  // loses its last member stays behind as an empty object.
  return isRecord(member) ? { ...body, [name]: withoutPath(member, deeper) } : body;
}

/**
 * Each removal works on the result of the one before. A dot separates levels, so a member whose
 * own name contains a dot can't be addressed.
 */
const withoutPaths = (body: JsonObject, fields: string[]) =>
  fields.reduce((rest, field) => withoutPath(rest, field.split('.')), body);

/**
 * A member set to `null`, `false` or 0 still counts as held; `undefined` doesn't.
 */
const holdsPath = (body: JsonObject, path: string[]) =>
  path.reduce<unknown>((value, name) => asRecord(value)[name], body) !== undefined;

export function nativeReasoningFallbackBody(
  body: JsonObject,
  plan: NativeReasoningPlan,
  rejectionDetail = '',
): JsonObject {
  // Several groups can match one detail, and then the fields of all of them go. If none matches,
  // every fallback field of the plan is removed.
  const named = plan.fallbackGroups?.filter(({ rejectionTokens }) => mentionsAny(rejectionDetail, rejectionTokens));
  return withoutPaths(body, named?.length ? named.flatMap((group) => group.fields) : plan.fallbackFields);
}

/** Nothing when the body carries no field of the plan. */
export function withoutReasoningPlan(body: JsonObject, { fallbackFields }: NativeReasoningPlan) {
  return fallbackFields.some((field) => holdsPath(body, field.split('.')))
    ? withoutPaths(body, fallbackFields)
    : undefined;
}
