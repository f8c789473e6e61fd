// A token estimate that needs no tokenizer: one pass over the text, by three classes of characters.

const TOKENS_PER_CJK_CHARACTER = 1.05;
const ASCII_CHARACTERS_PER_TOKEN = 3.8;
const OTHER_CHARACTERS_PER_TOKEN = 2.2;
const CJK_SCRIPT = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;

function isCjk(codePoint: number): boolean {
  // The common ideographs and Chinese punctuation are decided without the pattern, which is many times slower.
  if (codePoint >= 0x4e00 && codePoint <= 0x9fff) return true;
  if (codePoint === 0x3001 || codePoint === 0x3002 || (codePoint >= 0xff01 && codePoint <= 0xff5e)) return false;
  return CJK_SCRIPT.test(String.fromCodePoint(codePoint));
}

export function estimateTextTokens(value?: string): number {
  if (!value) return 0;
  let cjk = 0;
  let ascii = 0;
  let other = 0;
  for (let index = 0; index < value.length; index += 1) {
    const codePoint = value.codePointAt(index) ?? 0;
    if (codePoint <= 0x7f) ascii += 1;
    else if (isCjk(codePoint)) cjk += 1;
    else other += 1;
    if (codePoint > 0xffff) index += 1;
  }
  return Math.ceil(
    cjk * TOKENS_PER_CJK_CHARACTER + ascii / ASCII_CHARACTERS_PER_TOKEN + other / OTHER_CHARACTERS_PER_TOKEN,
  );
}
