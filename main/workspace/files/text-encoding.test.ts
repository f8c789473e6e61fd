/*
 * Checks that text files are recognised by their bytes, decoded, and written back in the encoding
 * they had. Most samples are raw bytes, so that the expected result doesn't depend on the encoder
 * under test. Cases that can't keep their encoding must come out as UTF-8 with a mark.
 */
import { describe, expect, test } from 'vitest';
import { decodeText, encodeText } from './text-encoding.ts';

const TABLE = '处理,产量\r\n施氮,7439.4\r\n';
/** `TABLE` as Excel saves it on a Chinese Windows. */
const GBK_TABLE = Buffer.from('b4a6c0ed2cb2fac1bf0d0acaa9b5aa2c373433392e340d0a', 'hex');
const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, 'utf16le');

// A row without a fourth value expects plain UTF-8, for which `encoding` is undefined.
test.each<[string, Buffer, string, string?]>([
  ['UTF-8', Buffer.from(TABLE), TABLE],
  ['UTF-8 with a mark', Buffer.from(`\uFEFF${TABLE}`), TABLE, 'utf-8-sig'],
  ['UTF-16, low byte first', utf16(TABLE), TABLE, 'utf-16'],
  ['UTF-16, high byte first', utf16(TABLE).swap16(), TABLE, 'utf-16'],
  ['GBK', GBK_TABLE, TABLE, 'gb18030'],
  ['GB18030 with a character that GBK lacks', Buffer.from('6d81308535b2fa', 'hex'), 'm²产', 'gb18030'],
  ['Windows-1252', Buffer.from('D\xfcngung (g/m\xb3) \x96 \x80 ', 'latin1'), 'Düngung (g/m³) – € ', 'cp1252'],
  ['UTF-8 with a broken character', Buffer.concat([Buffer.from('Größe '), Buffer.from('ff', 'hex')]), 'Größe \ufffd'],
  ['UTF-8 that ends within a character', Buffer.from('产量').subarray(0, 5), '产\ufffd'],
])('reads %s', (_name, bytes, text, encoding) => {
  expect(decodeText(bytes)).toEqual({ text, encoding });
  // A replacement character no longer tells which bytes it came from, so such rows can't be
  // written back unchanged.
  if (!text.includes('\ufffd')) expect(encodeText(text, bytes)).toEqual({ bytes, encoding });
});

test('the beginning of a file may end within a character', () => {
  // Three bytes hold the two of "处" and the first of the next character, which is dropped rather
  // than shown as broken.
  expect(decodeText(GBK_TABLE.subarray(0, 3), true)).toEqual({ text: '处', encoding: 'gb18030' });
  expect(decodeText(Buffer.from('产量').subarray(0, 5), true)).toEqual({ text: '产', encoding: undefined });
});

test('what Windows-1252 lacks turns the file into UTF-8 with a mark', () => {
  const { bytes, encoding } = encodeText('施肥 m³', Buffer.from('m\xb3', 'latin1'));
  expect([bytes.toString(), encoding]).toEqual(['\uFEFF施肥 m³', 'utf-8-sig']);
});

describe('writing into a GBK file', () => {
  test('every other byte stays, also those of codes that stand twice or take one or four bytes', () => {
    // Appends "€" in one byte (80), the second code of the wide blank (a3a0), "m", "²" in four
    // bytes (81308535) and "9".
    const bytes = Buffer.concat([GBK_TABLE, Buffer.from('80a3a06d8130853539', 'hex')]);
    const { text } = decodeText(bytes);
    expect(text.slice(TABLE.length)).toBe('€　m²9');
    // The new number is two characters shorter, so everything behind it moves and its codes can't
    // be found by position.
    const written = encodeText(text.replace('7439.4', '7440'), bytes).bytes;
    expect(written.toString('latin1')).toBe(bytes.toString('latin1').replace('7439.4', '7440'));
  });

  test('what GBK lacks turns the file into UTF-8 with a mark', () => {
    // This file holds no "²" whose code could be reused, unlike the one in the test before, so the
    // GBK encoder gives nothing.
    expect(encodeText('产量（g/m²）', GBK_TABLE)).toEqual({
      bytes: Buffer.from('\uFEFF产量（g/m²）'),
      encoding: 'utf-8-sig',
    });
  });
});
