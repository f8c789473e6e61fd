import type { EditCommand } from '../../contracts/window.ts';
import type { MenuEntry } from './Menu.tsx';
import { modifierKeyLabel } from './platform.ts';

/** What a right click has hit, in this page or in a page that the browser panel shows. */
export interface ContextTarget {
  editable: boolean;
  selectionText: string;
  linkUrl: string;
  /** Of an image or other media. */
  sourceUrl: string;
  can: Record<'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll', boolean>;
}

export interface ContextActions {
  edit: (command: EditCommand) => void;
  copyText: (text: string) => void;
}

/**
 * The editing entries that every context menu has. `copy` is its own way of copying, and `addressEntries` are its own
 * entries for links and media.
 */
export function contextMenuEntries(
  { editable, selectionText, can }: ContextTarget,
  { edit, copyText }: ContextActions,
  copy: { label: string; run: () => void },
  addressEntries: MenuEntry[],
): MenuEntry[] {
  const selected = selectionText.trim() !== '';
  const command = (label: string, name: EditCommand, enabled: boolean) =>
    editable && { label, disabled: !enabled, run: () => edit(name) };
  return [
    command('撤销', 'undo', can.undo),
    command('重做', 'redo', can.redo),
    editable && 'separator',
    command('剪切', 'cut', can.cut),
    (editable || selected) && { ...copy, hint: `${modifierKeyLabel}+C`, disabled: !selected && !can.copy },
    (editable || selected) && {
      label: '无格式复制',
      hint: `${modifierKeyLabel}+Shift+C`,
      disabled: !selected,
      run: () => copyText(selectionText),
    },
    command('粘贴', 'paste', can.paste),
    ...addressEntries,
    editable && 'separator',
    command('全选', 'select-all', can.selectAll),
  ];
}
