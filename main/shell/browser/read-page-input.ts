// Turns what a browser panel sends into typed records.

import { PAGE_EDITS, type PageInput, type PagePoint, type PageSize } from '../../../contracts/browser.ts';
import { asRecord, asText, clamp, isFiniteNumber, isOneOf } from '../../../contracts/values.ts';

const MAX_VIEWPORT_PX = 8_192;

/**
 * Falls back to 0, so a missing or odd value never reaches the page as NaN.
 */
const numberOf = (value: unknown) => (isFiniteNumber(value) ? value : 0);

export function readPoint(value: unknown): PagePoint {
  const { x, y } = asRecord(value);
  return { x: numberOf(x), y: numberOf(y) };
}

export function readSize(value: unknown): PageSize {
  // Rounds first and clamps after, so 0.4 becomes 0 and then 1. A missing side also gives 1, and
  // 10,000 gives 8,192.
  const side = (length: unknown) => clamp(Math.round(numberOf(length)), 1, MAX_VIEWPORT_PX);
  const { width, height } = asRecord(value);
  return { width: side(width), height: side(height) };
}

/**
 * Gives `undefined` for an unknown kind. In a known kind, missing numbers become 0 instead of
 * making the input invalid. The record is built field by field, so extra fields from the panel are
 * dropped.
 */
export function readPageInput(value: unknown): PageInput | undefined {
  const input = asRecord(value);
  const { kind } = input;
  const modifiers = numberOf(input.modifiers);
  const pointer = { ...readPoint(input), modifiers };
  const text = asText(input.text);
  switch (kind) {
    case 'move':
      // Only a literal `true` counts as pressed.
      return { kind, ...pointer, isPressed: input.isPressed === true };
    case 'press':
    case 'release':
      return { kind, ...pointer, clickCount: numberOf(input.clickCount) };
    case 'wheel':
      return { kind, ...pointer, deltaX: numberOf(input.deltaX), deltaY: numberOf(input.deltaY) };
    case 'key-down':
    case 'key-up':
      return {
        kind,
        key: asText(input.key),
        code: asText(input.code),
        keyCode: numberOf(input.keyCode),
        text,
        modifiers,
      };
    case 'text':
    case 'composition':
      return { kind, text };
    default:
      // An edit must also name a command from `PAGE_EDITS`; otherwise it is dropped like an
      // unknown kind.
      return kind === 'edit' && isOneOf(PAGE_EDITS, input.command) ? { kind, command: input.command } : undefined;
  }
}
