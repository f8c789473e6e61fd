// Readers of what a model passes to an output. Models write null for a field that they mean to leave out.

import { fileExtension } from '../../contracts/file-types.ts';
import { asText, isRecord, type JsonObject } from '../../contracts/values.ts';

/** A tool call's arguments, of which only `path` has been looked at. */
export type OutputInput = JsonObject & { path: string };

export interface OutputJob {
  root: string;
  input: OutputInput;
}

export function requireExtension(path: string, extension: string, subject = ''): void {
  if (fileExtension(path) !== extension) throw new Error(`${subject}目标路径必须使用 ${extension} 扩展名。`);
}

export function isAbsent(value: unknown): value is undefined | null {
  return value === undefined || value === null;
}

/** As it was written; empty when absent. */
export function textField(record: JsonObject, name: string): string {
  const value = record[name];
  if (!isAbsent(value) && typeof value !== 'string') throw new Error(`${name} 必须是字符串。`);
  return asText(value);
}

/** Empty when absent. */
export function listField(record: JsonObject, name: string): unknown[] {
  const value = record[name] ?? [];
  if (!Array.isArray(value)) throw new Error(`${name} 必须是数组。`);
  return value;
}

export function requireText(value: unknown, refusal: string): string {
  if (typeof value !== 'string') throw new Error(refusal);
  return value;
}

/** The entries of a list that holds 1 to `maximum` records. */
export function requireRecords(record: JsonObject, name: string, maximum: number, refusal: string): JsonObject[] {
  const entries: unknown = record[name];
  if (!Array.isArray(entries) || entries.length === 0 || entries.length > maximum) throw new Error(refusal);
  if (!entries.every(isRecord)) throw new Error(`${name} 的每一项都必须是对象。`);
  return entries;
}

const DECIMAL = /^\s*(?:[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?\s*)?$/i;

/** A number, also from a decimal text or a flag. Null and a blank text read as 0. */
export function finite(value: unknown, label: string): number {
  const isReadable = typeof value === 'string' ? DECIMAL.test(value) : value === null || typeof value !== 'object';
  const number = isReadable ? Number(value) : Number.NaN;
  if (!Number.isFinite(number)) throw new Error(`${label} 必须是有限数值。`);
  return number;
}
