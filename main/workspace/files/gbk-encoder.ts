// The platform decodes GBK but can't encode it. Its table is made by decoding each of its two-byte codes once.

const [FIRST_LEAD, LAST_LEAD] = [0x81, 0xfe];
const [FIRST_TRAIL, UNUSED_TRAIL, LAST_TRAIL] = [0x40, 0x7f, 0xfe];
const MAX_CODE_BYTES = 4;

let codesByCharacter: Uint16Array | undefined;

function readCodeTable(): Uint16Array {
  const codes: number[] = [];
  for (let lead = FIRST_LEAD; lead <= LAST_LEAD; lead++) {
    for (let trail = FIRST_TRAIL; trail <= LAST_TRAIL; trail++) if (trail !== UNUSED_TRAIL) codes.push(lead, trail);
  }
  const bytes = Buffer.from(codes);
  const characters = new TextDecoder('gb18030').decode(bytes);
  const table = new Uint16Array(0x1_0000);
  for (let index = 0; index < characters.length; index++) {
    // Two codes stand for the wide blank; the first is the usual one.
    table[characters.charCodeAt(index)] ||= bytes.readUInt16BE(2 * index);
  }
  return table;
}

function codeLength(bytes: Buffer, at: number): number {
  if ((bytes[at] ?? 0) < FIRST_LEAD) return 1;
  return (bytes[at + 1] ?? 0) < FIRST_TRAIL ? MAX_CODE_BYTES : 2;
}

/** The codes that a file has for characters which GBK lacks or writes otherwise: "²" in four bytes, "€" in one. */
function unusualCodes(bytes: Buffer, text: string, table: Uint16Array): Map<number, number> {
  const codes = new Map<number, number>();
  let at = 0;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    const length = unit < 0x80 ? 1 : codeLength(bytes, at);
    // The last character may be cut.
    if (at + length > bytes.length) break;
    const isUsual = unit < 0x80 || (length === 2 && table[unit] === bytes.readUInt16BE(at));
    if (!isUsual) {
      const character = text.codePointAt(index) ?? 0;
      codes.set(character, bytes.readUIntBE(at, length));
      if (character > 0xffff) index++;
    }
    at += length;
  }
  return codes;
}

/** `text` in the codes of a GBK or GB18030 file, as `file` is one; nothing when a character has no code. */
export function encodeGbk(text: string, file: { bytes: Buffer; text: string }): Buffer | undefined {
  const table = (codesByCharacter ??= readCodeTable());
  const unusual = unusualCodes(file.bytes, file.text, table);
  const encoded = Buffer.allocUnsafe(text.length * MAX_CODE_BYTES);
  let end = 0;
  for (let index = 0; index < text.length; index++) {
    const character = text.codePointAt(index) ?? 0;
    if (character < 0x80) {
      encoded[end++] = character;
      continue;
    }
    const code = (unusual.size > 0 && unusual.get(character)) || table[character];
    if (!code) return undefined;
    end = encoded.writeUIntBE(code, end, code > 0xffff ? MAX_CODE_BYTES : code > 0xff ? 2 : 1);
    if (character > 0xffff) index++;
  }
  return encoded.subarray(0, end);
}
