import { attributeValue } from './markup-text.ts';
import { scanTags } from './tag-scanner.ts';

const SNIFFED_BYTES = 16_384;

const charsetIn = (text: string) => /charset\s*=\s*["']?([\w-]+)/i.exec(text)?.[1];

function decoderFor(charset: string | undefined) {
  try {
    // Pages that say GB2312 or GBK freely use the characters of their superset.
    return charset ? new TextDecoder(/^(x-)?gb/i.test(charset) ? 'gb18030' : charset) : undefined;
  } catch {
    // A charset that nobody knows is as good as none.
    return undefined;
  }
}

function metaCharset(bytes: Buffer): string | undefined {
  for (const { name, attributes } of scanTags(bytes.toString('latin1', 0, SNIFFED_BYTES))) {
    if (name !== 'meta') continue;
    const charset = attributeValue(attributes, 'charset') || charsetIn(attributeValue(attributes, 'content'));
    // A page whose meta element could be read as ASCII is not UTF-16, whatever it says.
    if (charset) return /^utf-16/i.test(charset) ? 'utf-8' : charset;
  }
  return undefined;
}

/** By the header's charset, else the page's own, else UTF-8. Never fails. */
export function decodeBody(bytes: Buffer, contentType: string): string {
  const hasUtf8Mark = bytes.toString('hex', 0, 3) === 'efbbbf';
  const declared = () =>
    decoderFor(charsetIn(contentType)) ?? decoderFor(/json/i.test(contentType) ? undefined : metaCharset(bytes));
  // Node 20 takes Windows-1252 for Latin-1, and loses its dashes, unless more bytes may follow.
  return ((hasUtf8Mark ? undefined : declared()) ?? new TextDecoder()).decode(bytes, { stream: true });
}
