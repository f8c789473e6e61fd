import { CaretRightIcon, CheckIcon } from '@phosphor-icons/react';
import type { KeyboardEvent, ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { classNames } from './class-names.ts';
import { moveFocusByArrows } from './focus.ts';
import { Popover, type PopoverProps } from './Popover.tsx';

export interface MenuAction {
  label: string;
  icon?: ReactNode;
  /** A key combination, shown at the right. */
  hint?: string;
  /** Makes the item one of several choices, or a switch when `toggles` is set. */
  checked?: boolean;
  toggles?: boolean;
  disabled?: boolean;
  danger?: boolean;
  /** Shows a caret. */
  leadsOn?: boolean;
  /** The item closes the menu itself, if at all. */
  keepsOpen?: boolean;
  run: () => void;
}

/** `false` is an entry whose condition does not hold. */
export type MenuEntry = MenuAction | { heading: string } | 'separator' | false;

/** Entries that are left out must not leave a rule at an end of the menu, or two in a row. */
export function shownEntries(entries: readonly MenuEntry[]): Exclude<MenuEntry, false>[] {
  const present = entries.filter((entry) => entry !== false);
  const first = present.findIndex((entry) => entry !== 'separator');
  return present.filter(
    (entry, index) => entry !== 'separator' || (index > first && (present[index + 1] ?? 'separator') !== 'separator'),
  );
}

export function MenuItem({ label, icon, hint, checked, toggles, disabled, danger, leadsOn, run }: MenuAction) {
  return (
    <button
      type="button"
      className={classNames('menu-item', danger && 'danger')}
      role={checked === undefined ? 'menuitem' : toggles ? 'menuitemcheckbox' : 'menuitemradio'}
      aria-checked={checked}
      disabled={disabled}
      onClick={run}
    >
      {icon}
      <span className="label">{label}</span>
      {hint && <kbd>{hint}</kbd>}
      {checked && !toggles && <CheckIcon weight="bold" />}
      {leadsOn && <CaretRightIcon className="icon caret" />}
    </button>
  );
}

export interface MenuProps extends PopoverProps {
  label: string;
  entries?: readonly MenuEntry[];
  width?: number;
}

/** Open while it is mounted. `children` stand above the entries. */
export function Menu({ label, entries = [], width, className, children, onKeyDown, ...popover }: MenuProps) {
  const choose = (action: MenuAction) => {
    // The focus is back where it was before the action runs: editing commands act on the focused element.
    if (!action.keepsOpen) flushSync(popover.onClose);
    action.run();
  };
  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    onKeyDown?.(event);
    moveFocusByArrows(event);
    if (event.key === 'Tab') flushSync(popover.onClose);
  };
  return (
    <Popover
      className={classNames('menu', className)}
      role="menu"
      aria-label={label}
      style={{ width }}
      onKeyDown={handleKey}
      // A press must not take the page's selection away, which some items act on.
      onMouseDown={(event) => event.preventDefault()}
      {...popover}
    >
      {children}
      {shownEntries(entries).map((entry, index) => {
        if (entry === 'separator') return <hr key={index} />;
        if ('heading' in entry) {
          return (
            <h3 key={index} className="group-title">
              {entry.heading}
            </h3>
          );
        }
        return <MenuItem key={index} {...entry} run={() => choose(entry)} />;
      })}
    </Popover>
  );
}
