/*
 * Passes keys, composed text and clipboard commands on to a web page. `meaningOf` sorts each key
 * press: it is left to the window, sent to the page, or turned into a reload, a return to the
 * address field or an edit command. Text that lands in the field itself is sent by `commit`, which
 * empties the field at once so that nothing is sent twice.
 */
import type { ClipboardEvent, KeyboardEvent, Ref } from 'react';
import type { EditCommand } from '../../../contracts/window.ts';
import type { BrowserViewInput } from './browser-view-input.ts';
import { keyInput, meaningOf } from './page-keys.ts';

interface PageKeyboardProps {
  ref: Ref<HTMLTextAreaElement>;
  input: BrowserViewInput;
  onEdit: (command: EditCommand) => void;
  onReload: () => void;
  onLeave: () => void;
}

/** A canvas takes no text, so an invisible field over it takes the keys and the input method's words. */
export function PageKeyboard({ ref, input, onEdit, onReload, onLeave }: PageKeyboardProps) {
  const press = (event: KeyboardEvent) => {
    const meaning = meaningOf(event);
    // Returns before the event is stopped, so the window's own shortcuts still bubble up to their
    // handlers.
    if (meaning === 'window') return;
    event.preventDefault();
    event.stopPropagation();
    if (meaning === 'page') input.send(keyInput(event));
    else if (meaning === 'reload') onReload();
    else if (meaning === 'leave-page') onLeave();
    else onEdit(meaning);
  };
  const commit = (field: HTMLTextAreaElement) => {
    // An empty field here means that a composition ended without words. The empty composition is
    // sent so that the page does not keep the last one it was given.
    input.send(field.value ? { kind: 'text', text: field.value } : { kind: 'composition', text: '' });
    field.value = '';
  };
  // The browser's own copy or cut would act on this field, which is empty, so it is stopped and
  // the command goes to the page.
  const byMenu = (command: EditCommand) => (event: ClipboardEvent) => {
    event.preventDefault();
    onEdit(command);
  };
  return (
    <textarea
      ref={ref}
      className="browser-keyboard"
      aria-label="网页键盘输入，按 F6 返回地址栏"
      autoComplete="off"
      spellCheck={false}
      wrap="off"
      onKeyDown={press}
      onKeyUp={(event) => meaningOf(event) === 'page' && input.send(keyInput(event))}
      onCompositionUpdate={({ data }) => input.send({ kind: 'composition', text: data })}
      onCompositionEnd={({ currentTarget }) => commit(currentTarget)}
      onInput={({ currentTarget, nativeEvent }) => nativeEvent.isComposing || commit(currentTarget)}
      onCopy={byMenu('copy')}
      onCut={byMenu('cut')}
      onPaste={(event) => {
        // The window would take pasted files for attachments.
        event.preventDefault();
        event.stopPropagation();
        input.send({ kind: 'text', text: event.clipboardData.getData('text/plain') });
      }}
    />
  );
}
