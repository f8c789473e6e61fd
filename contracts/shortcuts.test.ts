/*
 * Pins down which shortcut overrides are accepted, which message each refusal gives, and how
 * stored editing keys are dropped before validation.
 */
import { expect, test } from 'vitest';
import { validateShortcutOverrides, withoutEditingKeys } from './shortcuts.ts';

test('a freed key can be given to another command; repeats and blanks go', () => {
  expect(validateShortcutOverrides({ newTask: [], zoomIn: ['Ctrl+KeyN ', 'Ctrl+KeyN'] })).toEqual({
    newTask: [],
    zoomIn: ['Ctrl+KeyN'],
  });
  expect(validateShortcutOverrides({})).toEqual({});
});

// toThrow with a text looks for a part of the message, so some rows give only a fragment. The row
// with a repeated Ctrl+F1 shows that the limit counts entries before repeats are removed.
test.each([
  [[], '快捷键配置格式无效。'],
  [{ constructor: [] }, '未知快捷键命令：constructor'],
  [{ zoomIn: ['Ctrl+F1', 'Ctrl+F1', 'Ctrl+F2'] }, '每项命令最多设置两个快捷键。'],
  [{ zoomIn: ['Ctrl+Shift+Alt+KeyK'] }, '快捷键必须包含 Ctrl'],
  [{ zoomIn: ['Ctrl+F13'] }, '快捷键必须包含 Ctrl'],
  [{ toggleTerminal: ['Ctrl+KeyC'] }, '用于编辑文字'],
  [{ commandPalette: ['Ctrl+Equal'] }, '快捷键 Ctrl+Equal 与命令 commandPalette 冲突。'],
  [{ toggleTerminal: ['Ctrl+KeyJ'] }, '快捷键 Ctrl+KeyJ 与命令 toggleTerminal 冲突。'],
])('refuses %j', (overrides, message) => {
  expect(() => validateShortcutOverrides(overrides)).toThrow(message);
});

test('a stored binding of an editing key goes alone', () => {
  const stored = {
    toggleTerminal: ['Ctrl+KeyC', 'Ctrl+Alt+KeyT'],
    newTask: ['Ctrl+KeyV'],
    zoomIn: ['Ctrl+Shift+KeyZ'],
  };
  // newTask stays as an empty list, hence unbound, and Ctrl+Shift+KeyZ survives because only the
  // plain Ctrl combination edits text.
  expect(validateShortcutOverrides(withoutEditingKeys(stored))).toEqual({
    toggleTerminal: ['Ctrl+Alt+KeyT'],
    newTask: [],
    zoomIn: ['Ctrl+Shift+KeyZ'],
  });
});
