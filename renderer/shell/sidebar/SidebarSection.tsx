/*
 * Frames one sidebar list with a title that folds it, a count, a sort menu and an optional extra
 * action. It holds no state of its own: the open flag and the sort mode arrive as value and setter
 * pairs, and clicks write back through them.
 */
import { CaretDownIcon, CaretRightIcon, SortAscendingIcon } from '@phosphor-icons/react';
import type { ReactNode } from 'react';
import { MenuButton } from './MenuButton.tsx';
import { type Preference, type SidebarSortMode, SORT_MODES } from './preferences.ts';

const SORT_MENU_WIDTH_PX = 174;
/**
 * The Record type demands a label for each sort mode, so a mode added to SORT_MODES fails to
 * type-check until it is named here.
 */
const sortLabels: Record<SidebarSortMode, string> = { priority: '优先级', recent: '最近更新', manual: '手动排序' };

export function Caret({ open }: { open: boolean }) {
  return open ? <CaretDownIcon className="icon caret" /> : <CaretRightIcon className="icon caret" />;
}

interface SectionProps {
  title: string;
  count: number;
  open: Preference<boolean>;
  sortLabel: string;
  sort: Preference<SidebarSortMode>;
  action?: ReactNode;
  /** Shows over the section, also while that is closed. */
  overlay?: ReactNode;
  children: ReactNode;
}

export function SidebarSection({ title, count, open, sortLabel, sort, action, overlay, children }: SectionProps) {
  // The menu follows the order of SORT_MODES, with the current mode checked.
  const choices = SORT_MODES.map((mode) => ({
    label: sortLabels[mode],
    checked: sort.value === mode,
    run: () => sort.set(mode),
  }));
  // Closing the section unmounts its children, so state kept inside them is lost.
  return (
    <section aria-label={title} className={overlay ? 'drop-active' : undefined}>
      <div className="group-title">
        <button type="button" aria-expanded={open.value} onClick={() => open.set(!open.value)}>
          {title}
          <Caret open={open.value} />
        </button>
        <span className="aside">{count}</span>
        <MenuButton label={sortLabel} entries={[{ heading: sortLabel }, ...choices]} width={SORT_MENU_WIDTH_PX}>
          <SortAscendingIcon />
        </MenuButton>
        {action}
      </div>
      {open.value && children}
      {overlay}
    </section>
  );
}
