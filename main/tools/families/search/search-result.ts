import type { ToolResult } from '../../../../contracts/tools.ts';

/** A search's result while its output is still data, as the investigation of a person reads it. */
export interface SearchResult<Output> extends Omit<ToolResult, 'output' | 'kind'> {
  output: Output;
}

export function toolResult({ output, ...result }: SearchResult<unknown>): ToolResult {
  return { ...result, output: JSON.stringify(output), kind: 'search' };
}

export function answeredCount(sources: { ok: boolean }[]): number {
  return sources.filter(({ ok }) => ok).length;
}

/** A search without hits has still been run; only one that nobody answered has failed. */
export function noneAnswered(sources: { ok: boolean }[]): boolean {
  return sources.length > 0 && answeredCount(sources) === 0;
}
