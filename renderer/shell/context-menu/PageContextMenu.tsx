/*
 * Shows the page's own context menu and mends what a plain copy would lose. A right click that
 * nobody else has handled is described as a `ContextTarget`, turned into entries and kept in state
 * together with the pointer's position, and `Menu` is drawn from that state. Editing commands go
 * through the bridge where there is one and through `document.execCommand` otherwise. While
 * mounted, the component also routes copy events to `copyFormulas`.
 */
import { useEffect, useState } from 'react';
import type { EditCommand } from '../../../contracts/window.ts';
import {
  type ContextTarget,
  contextMenuEntries,
  Menu,
  type MenuEntry,
  type Point,
  placeAt,
  pointerPosition,
} from '../../kit/kit.ts';
import type { Shell } from '../shell.ts';
import { useShell } from '../shell-context.ts';
import { copyFormulas, extractWordRichSelection, readSelectedText } from './rich-copy.ts';

/** A password's selection is never offered for copying. */
function selectedText(element: Element): string {
  if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return readSelectedText();
  // Input types without a text selection, such as a checkbox, report null for both ends. The slice
  // then runs from 0 to 0 and gives an empty string.
  return element.type === 'password' ? '' : element.value.slice(element.selectionStart ?? 0, element.selectionEnd ?? 0);
}

/**
 * Cut and copy depend only on there being selected text, so a password field, whose text is
 * reported as empty, has both turned off. Paste needs the bridge. An absent link or media address
 * becomes an empty string, which `pageEntries` takes as "no entry".
 */
function describeTarget(element: Element): ContextTarget {
  const editable = element.matches(':read-write');
  const selectionText = selectedText(element);
  const selected = selectionText !== '';
  return {
    editable,
    selectionText,
    linkUrl: element.closest<HTMLAnchorElement>('a[href]')?.href ?? '',
    sourceUrl: element.closest<HTMLImageElement | HTMLMediaElement>('img, video, audio')?.currentSrc ?? '',
    can: {
      undo: document.queryCommandEnabled('undo'),
      redo: document.queryCommandEnabled('redo'),
      cut: selected,
      copy: selected,
      paste: Boolean(window.quillfen),
      selectAll: document.queryCommandEnabled('selectAll'),
    },
  };
}

function edit(command: EditCommand): void {
  if (window.quillfen) window.quillfen.menuCommand(command);
  else document.execCommand(command.replace('-', ''));
}

async function copyWithFormat(): Promise<void> {
  try {
    const selection = extractWordRichSelection();
    // Without a selection to rebuild, the ordinary copy command takes over, as it does when
    // writing to the clipboard is refused.
    if (!selection) return edit('copy');
    await navigator.clipboard.write([new ClipboardItem({ 'text/html': selection.html, 'text/plain': selection.text })]);
  } catch {
    edit('copy');
  }
}

function pageEntries(shell: Shell, target: ContextTarget): MenuEntry[] {
  const copyText = (text: string) => void shell.attempt('复制失败', () => navigator.clipboard.writeText(text));
  // Gives false for an empty address, so the list passed on can hold gaps in place of entries.
  const address = (label: string, url: string) => url !== '' && { label, run: () => copyText(url) };
  return contextMenuEntries(
    target,
    { edit, copyText },
    { label: '原格式复制', run: () => (target.editable ? edit('copy') : void copyWithFormat()) },
    [address('复制链接', target.linkUrl), address('复制图像地址', target.sourceUrl)],
  );
}

/** Stands in for the browser's own menu wherever no part of the page has answered the right click. */
export function PageContextMenu() {
  const shell = useShell();
  const [open, setOpen] = useState<{ entries: MenuEntry[]; at: Point }>();

  useEffect(() => {
    document.addEventListener('copy', copyFormulas);
    return () => document.removeEventListener('copy', copyFormulas);
  }, []);

  useEffect(() => {
    const show = (event: MouseEvent) => {
      // Listening on the window lets handlers on elements and on the document run first. One that
      // has called `preventDefault` keeps its own menu.
      if (event.defaultPrevented) return;
      // Comes before the check on the target, so a right click inside an open menu brings up
      // neither the browser's menu nor a second one of ours.
      event.preventDefault();
      if (!(event.target instanceof Element) || event.target.closest('[role="menu"]')) return;
      const entries = pageEntries(shell, describeTarget(event.target));
      // If no entry is left, the state is cleared, which also closes a menu still open from an
      // earlier click.
      setOpen(entries.some(Boolean) ? { entries, at: pointerPosition(event) } : undefined);
    };
    window.addEventListener('contextmenu', show);
    return () => window.removeEventListener('contextmenu', show);
  }, [shell]);

  return (
    open && (
      <Menu
        label="快捷菜单"
        entries={open.entries}
        place={placeAt(open.at)}
        leavesFocus
        onClose={() => setOpen(undefined)}
      />
    )
  );
}
