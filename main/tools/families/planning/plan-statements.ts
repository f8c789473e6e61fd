import { asList, trimmedText } from '../../../../contracts/values.ts';
import { textValue } from '../../arguments.ts';

export const MAX_STATEMENT_CHARS = 1_000;
export const MAX_CONTEXT_RESOLUTION_CHARS = 2_000;

/** `noun` names an entry in the refusal. */
export function readStatements(entries: unknown[], noun: '执行约束' | '验收标准' | '完成标准'): string[] {
  return entries.map((entry, index) =>
    textValue(entry, MAX_STATEMENT_CHARS, `第 ${index + 1} 条${noun}应为 1–1000 个字符。`),
  );
}

/** Open points never make a plan fail: what is no text, or too many, is dropped. */
export function readUncertainties(value: unknown, maximum: number): string[] {
  return asList(value)
    .map((entry) => trimmedText(entry))
    .filter(Boolean)
    .slice(0, maximum);
}
