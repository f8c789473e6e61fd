/*
 * Turns key presses into accelerator texts such as `Ctrl+Shift+KeyP` and compares them with a
 * command's bindings. Matching is by exact text, so stored bindings must list their modifiers in
 * the order that `acceleratorFromEvent` writes: Ctrl, Alt, Shift, then the key code. The same
 * texts are formatted for display and searched for conflicts.
 */
import {
  type ShortcutCommandId,
  type ShortcutOverrides,
  shortcutCommands,
  shortcutDefaults,
} from '../../contracts/shortcuts.ts';
import { isMacPlatform } from './platform.ts';

export type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

/**
 * A modifier pressed alone reports its own code and must not become a shortcut; Escape, Tab and
 * Enter are refused even with modifiers.
 */
const UNBINDABLE_CODE = /^((Control|Shift|Alt|Meta)(Left|Right)|Escape|Tab|Enter)$/;

const codesOfSigns: Record<string, string> = {
  '[': 'BracketLeft',
  ']': 'BracketRight',
  '`': 'Backquote',
  ',': 'Comma',
  '/': 'Slash',
  '+': 'Equal',
  '=': 'Equal',
  '-': 'Minus',
};

export const acceleratorKeyLabels: Record<string, string> = {
  BracketLeft: '[',
  BracketRight: ']',
  Backquote: '`',
  Comma: ',',
  Slash: '/',
  Equal: '+',
  Minus: '-',
  ArrowLeft: '←',
  ArrowRight: '→',
  ArrowUp: '↑',
  ArrowDown: '↓',
  Space: 'Space',
};

const macModifierLabels: Record<string, string> = { Ctrl: '⌘', Alt: '⌥', Shift: '⇧' };

function codeOfKey(key: string): string | undefined {
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`;
  return /^\d$/.test(key) ? `Digit${key}` : codesOfSigns[key];
}

export function acceleratorFromEvent(event: KeyPress): string | undefined {
  // The code names the physical key, so Shift or another layout does not change it. The character
  // serves only when an event carries no code.
  const code = event.code || codeOfKey(event.key);
  const modifiers = [
    (event.ctrlKey || event.metaKey) && 'Ctrl',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
  ].filter(Boolean);
  if (!code || modifiers.length === 0 || UNBINDABLE_CODE.test(code)) return undefined;
  return [...modifiers, code].join('+');
}

export function shortcutBindings(overrides: ShortcutOverrides | undefined, id: ShortcutCommandId): readonly string[] {
  // An empty list of overrides is not nullish, so it stands and leaves the command unbound; only a
  // missing entry falls back to the defaults.
  return overrides?.[id] ?? shortcutDefaults.get(id) ?? [];
}

export function matchesShortcut(
  event: KeyPress,
  overrides: ShortcutOverrides | undefined,
  id: ShortcutCommandId,
): boolean {
  const accelerator = acceleratorFromEvent(event);
  return accelerator !== undefined && shortcutBindings(overrides, id).includes(accelerator);
}

export function formatAccelerator(accelerator: string, mac = isMacPlatform): string {
  // `Ctrl+Shift+KeyP` reads `⌘⇧P` on a Mac and `Ctrl+Shift+P` elsewhere.
  const label = (token: string) =>
    (mac ? macModifierLabels[token] : undefined) ?? acceleratorKeyLabels[token] ?? token.replace(/^(Key|Digit)/, '');
  return accelerator
    .split('+')
    .map(label)
    .join(mac ? '' : '+');
}

/** What stands beside a command's entry; empty while the command is unbound. */
export function shortcutHint(overrides: ShortcutOverrides | undefined, id: ShortcutCommandId): string {
  const [first] = shortcutBindings(overrides, id);
  return first ? formatAccelerator(first) : '';
}

export function findShortcutConflicts(overrides: ShortcutOverrides | undefined): Map<string, ShortcutCommandId[]> {
  const owners = new Map<string, ShortcutCommandId[]>();
  for (const { id } of shortcutCommands) {
    for (const accelerator of shortcutBindings(overrides, id)) {
      owners.set(accelerator, [...(owners.get(accelerator) ?? []), id]);
    }
  }
  // An accelerator with a single owner is dropped, so an empty map means no conflict.
  return new Map([...owners].filter(([, ids]) => ids.length > 1));
}
