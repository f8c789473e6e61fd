// Where a web address in running text ends. Chinese prose puts no blank after one.

export interface AddressInText {
  start: number;
  /** The address as far as it certainly reaches: up to the first Han character. */
  certain: string;
  /** `certain`, after the longer reading when Han characters follow that may belong to the address. */
  readings: string[];
}

const ADDRESS_START = /https?:\/\//giu;
/** Blanks, quotes, brackets other than round ones, and all full-width punctuation. */
const ENDING_CHARACTER = /[\s<>"'`[\]{}‘’“”…—\u3001-\u3004\u3008-\u3020！-／：-＠［-｀｛-･]/u;
const HAN_CHARACTER = /\p{Script=Han}/u;
/** Sentence punctuation and Markdown marks that stand after an address far more often than in it. */
const TRAILING_MARKS = '.,;:!?*|(';

/** Every http or https address of a text, in order and as written. Balanced parentheses belong to an address. */
export function findAddresses(text: string): AddressInText[] {
  const addresses: AddressInText[] = [];
  let scannedTo = 0;
  for (const { index: start, 0: scheme } of text.matchAll(ADDRESS_START)) {
    if (start < scannedTo) continue;
    const whole = text.slice(start, addressEnd(text, start));
    scannedTo = start + whole.length;
    const firstHan = whole.search(HAN_CHARACTER);
    const readings = [whole, ...(firstHan < 0 ? [] : [whole.slice(0, firstHan)])]
      .map(withoutTrailingMarks)
      .filter((reading) => reading.length > scheme.length);
    const certain = readings.at(-1);
    if (certain) addresses.push({ start, certain, readings });
  }
  return addresses;
}

/** Every reading of every address of a text, not yet normalised. */
export function addressesInText(text: string): string[] {
  return findAddresses(text).flatMap((address) => address.readings);
}

function addressEnd(text: string, start: number): number {
  const openParentheses: number[] = [];
  let end = start;
  for (; end < text.length; end++) {
    const character = text.charAt(end);
    if (ENDING_CHARACTER.test(character) || (end > start && opensNextAddress(text, end))) break;
    if (character === '(') openParentheses.push(end);
    if (character === ')' && openParentheses.pop() === undefined) break;
  }
  return openParentheses[0] ?? end;
}

/** As in "https://a.cn/b和https://c.cn". */
function opensNextAddress(text: string, position: number): boolean {
  return HAN_CHARACTER.test(text.charAt(position - 1)) && /^https?:\/\//i.test(text.slice(position, position + 8));
}

function withoutTrailingMarks(address: string): string {
  let end = address.length;
  while (end > 0 && TRAILING_MARKS.includes(address.charAt(end - 1))) end--;
  return address.slice(0, end);
}
