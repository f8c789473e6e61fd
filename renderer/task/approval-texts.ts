// A script or a file's content has to be read before it is approved, which nobody can do in escaped JSON.

import { isRecord, type JsonObject } from '../../contracts/values.ts';

export interface ApprovalText {
  /** Where it stands in the arguments, such as `edits[0].content`. */
  name: string;
  text: string;
}

const LINE_BREAK = /\r\n|[\n\r\u2028\u2029]/;

function hasLines(value: unknown): value is string {
  return typeof value === 'string' && LINE_BREAK.test(value);
}

function isEdit(value: unknown): value is JsonObject {
  return isRecord(value) && 'oldText' in value && 'newText' in value;
}

/** An edit's old and new text stay together, since only the two of them tell what changes. */
function listParts(list: readonly unknown[], name: string): [name: string, part: unknown][] {
  return list.flatMap((item, index) => {
    const itemName = `${name}[${index}]`;
    if (!isEdit(item)) return [[itemName, item]];
    return Object.entries(item).map(([key, part]): [string, unknown] => [`${itemName}.${key}`, part]);
  });
}

/** Takes every text with line breaks out of the arguments. Each part of them is in exactly one of the two. */
export function splitApprovalArguments(args: JsonObject): { texts: ApprovalText[]; rest: JsonObject } {
  const texts: ApprovalText[] = [];
  const take = (name: string, value: unknown) => {
    const text = typeof value === 'string' ? value : JSON.stringify(value, undefined, 2);
    texts.push({ name, text: text.split(LINE_BREAK).join('\n') });
  };
  const withoutTexts = (record: JsonObject, path: string): JsonObject =>
    Object.fromEntries(
      Object.entries(record).flatMap(([key, value]) => {
        const name = path + key;
        const parts: [string, unknown][] = Array.isArray(value) ? listParts(value, name) : [[name, value]];
        // A list would close up over what was taken out, so it comes out whole.
        if (!parts.some(([, part]) => hasLines(part))) return [[key, remainder(value, name)]];
        for (const [partName, part] of parts) take(partName, part);
        return [];
      }),
    );
  const remainder = (value: unknown, name: string): unknown => {
    if (Array.isArray(value)) return value.map((item, index) => remainder(item, `${name}[${index}]`));
    return isRecord(value) ? withoutTexts(value, `${name}.`) : value;
  };
  return { texts, rest: withoutTexts(args, '') };
}
