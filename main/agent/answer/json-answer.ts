// An answer that a program is to read holds nothing but its JSON. What the host has to say about it goes into the task's
// activities.

import { parseJson } from '../../../contracts/values.ts';
import { addActivity, type Run } from '../run.ts';

const JSON_ONLY_REQUEST = /[只仅](?:输出|返回)\s*JSON|\b(?:only|just)\s+(?:output|return)\s+JSON\b/i;
const FENCED_BLOCK = /^```(?:json)?[^\S\n]*\n([\s\S]*)\n```$/i;

/** The JSON that was asked for, without the fence that models put around it. */
export function requestedJson(text: string, prompt: string): string | undefined {
  if (!JSON_ONLY_REQUEST.test(prompt)) return undefined;
  const payload = FENCED_BLOCK.exec(text.trim())?.[1]?.trim() ?? text.trim();
  return parseJson(payload) === undefined ? undefined : payload;
}

/** The sentences that the host's rewrites have put into the JSON or after it. */
export function remarksOn(json: string, rewritten: string): string[] {
  if (rewritten === json) return [];
  const isProse = (line: string) => line !== '' && !json.includes(line) && !/^[\s[\]{}",\d-]/.test(line);
  const remarks = rewritten.split('\n').map((line) => line.replace(/^>\s*/, '').trim());
  return remarks.filter(isProse);
}

export async function showRemarks(run: Run, remarks: string[]): Promise<void> {
  if (remarks.length === 0) return;
  await addActivity(run, { label: '核对 JSON 答复', detail: remarks.join(' ') });
}
