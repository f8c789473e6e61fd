/*
 * Cleans the text that goes into office files and refuses it when it is too long or, where
 * required, blank.
 */
import type { JsonObject } from '../../../contracts/values.ts';
import { requireText, textField } from '../fields.ts';
import { withoutForbiddenCharacters } from '../markup.ts';

/**
 * Counts UTF-16 units, so an emoji takes two or more.
 */
export function requireLength(text: string, maximum: number): string {
  if (text.length > maximum) throw new Error(`单个文本字段不能超过 ${maximum} 个字符。`);
  return text;
}

export function cleanText(value: unknown, maximum: number): string {
  // Trimming follows the removal, which may expose new blanks at the ends.
  const text = withoutForbiddenCharacters(requireText(value ?? '', '文本字段必须是字符串。')).trim();
  if (!text) throw new Error('成果内容不能留空。');
  return requireLength(text, maximum);
}

/** Empty for a field that is absent or blank. */
export function cleanOptionalText(record: JsonObject, name: string, maximum: number): string {
  const text = textField(record, name).trim();
  return text && cleanText(text, maximum);
}
