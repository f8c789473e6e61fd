/*
 * Sorts key presses by who should handle them, and packs key events into input messages for the
 * page. `meaningOf` picks an editing command, a panel command, the page or the window; `keyInput`
 * builds the message, with `modifiersOf` adding up the modifier values.
 */
import type { KeyboardEvent, MouseEvent } from 'react';
import { KEY_MODIFIERS, type PageInput } from '../../../contracts/browser.ts';
import type { EditCommand } from '../../../contracts/window.ts';
import { isComposing, isMacPlatform } from '../../kit/kit.ts';

/** `window` leaves a key to the application and to the input method. */
export type KeyMeaning = EditCommand | 'reload' | 'leave-page' | 'page' | 'window';

const COMMAND_KEYS: Partial<Record<string, KeyMeaning>> = {
  a: 'select-all',
  c: 'copy',
  x: 'cut',
  y: 'redo',
  z: 'undo',
  r: 'reload',
};
/** Tab belongs to the page, so F6 leads out of it, as in other browsers. */
const FUNCTION_KEYS: Partial<Record<string, KeyMeaning>> = { F5: 'reload', F6: 'leave-page' };
const INPUT_METHOD_KEYS = ['Process', 'Dead', 'Unidentified'];

/**
 * Counts code points, so an emoji made of two UTF-16 units is one character, while `Enter` is not.
 */
const isCharacter = (key: string) => Array.from(key).length === 1;
/**
 * AltGr can be reported as Ctrl+Alt on Windows. Without this exception, characters typed with it
 * would pass for shortcuts.
 */
const holdsCommandKey = (event: KeyboardEvent) =>
  (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph');

export function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent | MouseEvent): number {
  const { alt, control, meta, shift } = KEY_MODIFIERS;
  return Number(altKey) * alt + Number(ctrlKey) * control + Number(metaKey) * meta + Number(shiftKey) * shift;
}

export function meaningOf(event: KeyboardEvent): KeyMeaning {
  const { key, keyCode, shiftKey, altKey } = event;
  // Browsers report key code 229 for a key that an input method is handling, even where `key`
  // already names a character.
  if (isComposing(event) || INPUT_METHOD_KEYS.includes(key) || (keyCode === 229 && isCharacter(key))) return 'window';
  if (/^F\d+$/.test(key)) return FUNCTION_KEYS[key] ?? 'window';
  if (!holdsCommandKey(event) || !isCharacter(key)) return 'page';
  // Ctrl+C on macOS, or Ctrl+Alt+C elsewhere, finds no command here and ends as `window`.
  const meaning =
    (isMacPlatform ? event.metaKey : event.ctrlKey) && !altKey ? COMMAND_KEYS[key.toLowerCase()] : undefined;
  // With Shift held, Z arrives as `Z`, is looked up as `z`, gives `undo` and becomes `redo`.
  return meaning === 'undo' && shiftKey ? 'redo' : (meaning ?? 'window');
}

export function keyInput(event: KeyboardEvent): PageInput {
  const { key, code, keyCode } = event;
  // The character already includes the effect of AltGr; passing Ctrl and Alt along would turn it
  // into a shortcut.
  const modifiers = event.getModifierState('AltGraph') ? 0 : modifiersOf(event);
  if (event.type === 'keyup') return { kind: 'key-up', key, code, keyCode, modifiers };
  const text = key === 'Enter' ? '\r' : isCharacter(key) ? key : undefined;
  return { kind: 'key-down', key, code, keyCode, text, modifiers };
}
