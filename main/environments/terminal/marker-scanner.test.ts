/*
 * Checks that command output and the done marker survive awkward input: chunks cut anywhere, an
 * escape sequence without an end, and marks or repeated output that arrive between commands. The
 * raw text is built by hand in the form that the shell's script prints.
 */
import { expect, test } from 'vitest';
import { IdleOutput } from './idle-output.ts';
import { MarkerScanner } from './marker-scanner.ts';
import { cleanTerminalText } from './terminal-text.ts';

const TOKEN = 'ab12'.repeat(8);
/**
 * The line break after the first 8 characters imitates a terminal that wraps the encoded folder;
 * the pattern must accept it and the decoding skip it.
 */
const FOLDER = Buffer.from('/田间/数据').toString('base64').replace(/.{8}/, '$&\r\n');
const OUTPUT = '\x1b]8;;a\x1b\\链接\x1b]8;;\x1b\\\r\n\x1b[1;31m红__\x1b(B\x1b]0;标题\x07色\r\n1%\r2%\x07\r\r\n';
const CLEANED = '链接\r\n红__色\r\n1%\n2%\r\n';
const RAW = `欢迎\r\n$ . "$QUILLFEN_TERMINAL_SCRIPT"\r\n__VESK_START_${TOKEN}__\r\n${OUTPUT}__VESK_DONE_${TOKEN}__-3|${FOLDER}|__END__`;

test('output and marker are the same wherever the chunks end', () => {
  expect(cleanTerminalText(OUTPUT)).toBe(CLEANED);
  // Size 1 cuts inside every escape sequence and mark; the largest size delivers everything at
  // once.
  for (let size = 1; size <= RAW.length; size++) {
    const scanner = new MarkerScanner(TOKEN);
    const pieces = (RAW.match(new RegExp(`[^]{1,${size}}`, 'g')) ?? []).map((chunk) => scanner.push(chunk));
    expect(pieces.map(({ output }) => output).join('')).toBe(CLEANED);
    expect(pieces.at(-1)?.marker).toEqual({ code: -3, cwd: '/田间/数据', rest: '' });
  }
});

test('a sequence that never ends hides neither output nor marker', () => {
  const { output, marker } = new MarkerScanner(TOKEN).push(RAW.replace(OUTPUT, '\x1b]二进制'));
  expect([output, marker?.code]).toEqual([']二进制', -3]);
});

test('between commands late markers are dropped, and repeated output only where the console repaints', () => {
  const repainted = [true, false].map((suppressesEchoes) => {
    const idle = new IdleOutput(suppressesEchoes);
    idle.resumeAfter('结果\r\n', '\r\n$ ');
    return idle.push(`__VESK_DONE_${TOKEN}__0|Lw==|__END__\r\n结果$ `);
  });
  expect(repainted).toEqual(['', '结果$ ']);
});
