// The forms in which titles, names and queries are compared, in scholarly records and on the web alike.

const SEPARATORS = /[\p{P}\p{S}\s]+/gu;
const TOKEN = /[a-z0-9]{2,}|(?![\p{P}\p{S}])\p{Script=Han}/gu;
/** Unlike the tokens of similarity, these include the single letter or digit by which two papers may differ. */
const EXACT_TOKEN = /[a-z0-9]+|[\p{L}\p{N}]/gu;

export function folded(text: string): string {
  return text.normalize('NFKC').toLowerCase();
}

export function titleKey(title: string): string {
  return folded(title).replace(SEPARATORS, ' ').trim();
}

/** What two spellings of one author's name have in common. */
export function authorKey(author = ''): string {
  return folded(author).replace(SEPARATORS, '');
}

/** Latin words of two or more characters, and single Han characters. */
export function tokenSet(text: string): Set<string> {
  return new Set(folded(text).match(TOKEN));
}

export function sharedCount(left: ReadonlySet<string>, right: ReadonlySet<string>): number {
  let shared = 0;
  for (const token of left) if (right.has(token)) shared++;
  return shared;
}

export function jaccard(left: ReadonlySet<string>, right: ReadonlySet<string>): number {
  const shared = sharedCount(left, right);
  return shared && shared / (left.size + right.size - shared);
}

/** Whether one title has all words of the other. */
export function oneHoldsTheOther(title: string, otherTitle: string): boolean {
  const left = new Set(folded(title).match(EXACT_TOKEN));
  const right = new Set(folded(otherTitle).match(EXACT_TOKEN));
  return sharedCount(left, right) === Math.min(left.size, right.size);
}

/** Of two that are equally long, the first. */
export function longer<Value extends { length: number } | undefined>(first: Value, second: Value): Value {
  return (second?.length ?? 0) > (first?.length ?? 0) ? second : first;
}
