// Readers of a call's arguments. They run before a tool acts, so each of their refusals is marked `nothingDone`.

import { nothingDoneError } from '../../contracts/errors.ts';
import { isRecord, type JsonObject, parseJson, trimmedText } from '../../contracts/values.ts';

export function parseArguments(text: string): JsonObject {
  if (!text.trim()) return {};
  const value = parseJson(text);
  if (value === undefined) throw nothingDoneError('工具参数不是有效 JSON。');
  return objectValue(value, '工具参数必须是 JSON 对象。');
}

export function stringArgument(args: JsonObject, key: string, required = true): string {
  const value = trimmedText(args[key]);
  if (required && !value) throw nothingDoneError(`缺少工具参数：${key}。`);
  return value;
}

/** Lenient as models need it: "12" is 12. Nothing for a missing member, so that the tool applies its default. */
export function integerArgument(args: JsonObject, key: string, minimum: number, maximum: number): number | undefined {
  if (args[key] === undefined) return undefined;
  const value = isRecord(args[key]) ? Number.NaN : Number(args[key]);
  if (Number.isInteger(value) && value >= minimum && value <= maximum) return value;
  throw nothingDoneError(`${key} 必须是 ${minimum}–${maximum} 之间的整数。`);
}

export function objectValue(value: unknown, refusal: string): JsonObject {
  if (!isRecord(value)) throw nothingDoneError(refusal);
  return value;
}

export function listValue(value: unknown, minimum: number, maximum: number, refusal: string): unknown[] {
  if (!Array.isArray(value) || value.length < minimum || value.length > maximum) throw nothingDoneError(refusal);
  return value;
}

/** The trimmed text of 1 to `maxLength` characters. */
export function textValue(value: unknown, maxLength: number, refusal: string): string {
  const text = trimmedText(value);
  if (!text || text.length > maxLength) throw nothingDoneError(refusal);
  return text;
}

export function choiceValue<const Choice>(choices: readonly Choice[], value: unknown, refusal: string): Choice {
  const choice = choices.find((candidate) => candidate === value);
  if (choice === undefined) throw nothingDoneError(refusal);
  return choice;
}

export function truncated(text: string, maximum: number): { text: string; truncated: boolean } {
  return { text: text.slice(0, maximum), truncated: text.length > maximum };
}
