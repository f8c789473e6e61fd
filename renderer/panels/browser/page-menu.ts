/*
 * Turns what a probe found at a spot in the page into context menu entries. The general entries
 * come from `contextMenuEntries`; those for a link are added only when the probe has one.
 */
import type { PageProbe } from '../../../contracts/browser.ts';
import { type ContextActions, contextMenuEntries, type MenuEntry } from '../../kit/kit.ts';
import { isWebAddress } from './addresses.ts';

interface PageMenuActions extends ContextActions {
  open: (url: string) => void;
  openOutside: (url: string) => void;
}

export function pageMenuEntries(
  { isEditable, selection, link, canUndo, canRedo }: PageProbe,
  actions: PageMenuActions,
): MenuEntry[] {
  const isSelected = selection !== '';
  // Cut and copy need a selection, while paste and select all are offered whatever the probe says.
  const can = { undo: canUndo, redo: canRedo, cut: isSelected, copy: isSelected, paste: true, selectAll: true };
  // A link that is no web address disables both ways of opening it, but it can still be copied.
  const disabled = !isWebAddress(link);
  const linkEntries: MenuEntry[] = [
    'separator',
    { label: '在当前页打开链接', disabled, run: () => actions.open(link) },
    { label: '在系统浏览器中打开', disabled, run: () => actions.openOutside(link) },
    { label: '复制链接', run: () => actions.copyText(link) },
  ];
  return contextMenuEntries(
    { editable: isEditable, selectionText: selection, linkUrl: link, sourceUrl: '', can },
    actions,
    { label: '复制', run: () => actions.edit('copy') },
    link ? linkEntries : [],
  );
}
