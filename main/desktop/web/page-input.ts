/*
 * Translates the application's input events into commands of the DevTools `Input` domain, one
 * command for each event. `asksForWindow` sends nothing and only judges an event.
 */
import type { PageInput } from '../../../contracts/browser.ts';
import type { DevToolsSession } from '../devtools.ts';

/** A link that is followed with Ctrl, Meta or Shift held opens in a window of its own. */
export function asksForWindow(input: PageInput): boolean {
  // A click takes effect when the button is released, Enter already when the key goes down.
  const followsLink = input.kind === 'release' || (input.kind === 'key-down' && input.key === 'Enter');
  return followsLink && Boolean(input.modifiers);
}

/** Resolves once the page has taken the input. */
export function dispatchInput(page: DevToolsSession, input: PageInput): Promise<void> {
  switch (input.kind) {
    case 'move': {
      const { x, y, modifiers, isPressed } = input;
      // Spreading `false` adds no fields, so a move without a held button names none.
      const held = isPressed && ({ button: 'left', buttons: 1 } as const);
      return page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y, modifiers, ...held });
    }
    case 'press':
    case 'release': {
      const { kind, ...mouse } = input;
      const isPress = kind === 'press';
      const type = isPress ? 'mousePressed' : 'mouseReleased';
      // `buttons` is what is held after the event: 1 for a press, 0 for a release.
      return page.send('Input.dispatchMouseEvent', { type, button: 'left', buttons: Number(isPress), ...mouse });
    }
    case 'wheel': {
      const { x, y, deltaX, deltaY, modifiers } = input;
      return page.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers });
    }
    case 'key-down':
    case 'key-up': {
      const { kind, keyCode, ...key } = input;
      // `keyDown` also types its text, so a key without text, such as an arrow, goes as
      // `rawKeyDown`.
      const type = kind === 'key-up' ? 'keyUp' : key.text ? 'keyDown' : 'rawKeyDown';
      return page.send('Input.dispatchKeyEvent', { type, windowsVirtualKeyCode: keyCode, ...key });
    }
    case 'text':
      return page.send('Input.insertText', { text: input.text });
    case 'composition': {
      const { text } = input;
      // Both ends at the text's length put the caret behind it: 2 and 2 for 你好.
      return page.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    }
    case 'edit':
      return page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [input.command] });
  }
}
