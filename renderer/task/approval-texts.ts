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
        if (hasLines(value)) take(name, value);
        // A list would close up over what was taken out, so it comes out whole.
        else if (Array.isArray(value) && value.some(hasLines))
          value.forEach((item, index) => take(`${name}[${index}]`, item));
        else return [[key, remainder(value, name)]];
        return [];
      }),
    );
  const remainder = (value: unknown, name: string): unknown => {
    if (Array.isArray(value)) return value.map((item, index) => remainder(item, `${name}[${index}]`));
    return isRecord(value) ? withoutTexts(value, `${name}.`) : value;
  };
  return { texts, rest: withoutTexts(args, '') };
}
