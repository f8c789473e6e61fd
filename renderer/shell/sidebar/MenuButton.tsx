/*
 * Shows an icon button that toggles a menu placed below it, with the entries and the width
 * supplied by the caller.
 */
import { type ReactNode, useState } from 'react';
import { IconButton, type MenuEntry, measureBox, placeBelow } from '../../kit/kit.ts';
import { SidebarMenu } from './SidebarMenu.tsx';

interface MenuButtonProps {
  label: string;
  menuLabel?: string;
  entries: MenuEntry[];
  width: number;
  children: ReactNode;
}

export function MenuButton({ label, menuLabel = label, entries, width, children }: MenuButtonProps) {
  // Holds the pressed button while the menu is open and undefined otherwise. One value thus serves
  // as the open flag, as the box to place the menu by and as the opener handed to the menu.
  const [opener, setOpener] = useState<HTMLElement>();
  return (
    <>
      <IconButton
        className="small"
        label={label}
        tooltipPlacement="down"
        active={Boolean(opener)}
        aria-haspopup="menu"
        aria-expanded={Boolean(opener)}
        onClick={(event) => setOpener(opener ? undefined : event.currentTarget)}
      >
        {children}
      </IconButton>
      {opener && (
        <SidebarMenu
          label={menuLabel}
          entries={entries}
          width={width}
          place={placeBelow(measureBox(opener))}
          opener={opener}
          onClose={() => setOpener(undefined)}
        />
      )}
    </>
  );
}
