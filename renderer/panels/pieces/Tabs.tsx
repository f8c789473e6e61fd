/*
 * Draws a tab list of buttons whose chosen value the caller holds. The arrow handler knows nothing
 * of that value: it finds the tabs by their role in the DOM and clicks the neighbour, whose own
 * click handler reports the choice. It therefore serves any list with such tabs.
 */
import type { KeyboardEvent } from 'react';

export interface TabChoice<Id extends string> {
  id: Id;
  label: string;
  count?: number;
}

interface TabsProps<Id extends string> {
  label: string;
  tabs: readonly TabChoice<Id>[];
  value: Id;
  onChange: (id: Id) => void;
}

const arrowSteps: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

/** A key handler for a tab list: the arrows choose the neighbouring tab. */
export function chooseTabByArrows(event: KeyboardEvent<HTMLElement>): void {
  const step = arrowSteps[event.key];
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  // The key must come from a tab itself. From a button inside a tab the index is -1, and the key
  // is left alone.
  const index = tabs.findIndex((tab) => tab === event.target);
  if (!step || index < 0 || event.ctrlKey || event.metaKey) return;
  event.preventDefault();
  // `at` counts a negative index from the end, so the row wraps: of 3 tabs, left from 0 gives
  // at(-1), the last, and right from 2 gives at(0).
  const next = tabs.at((index + step) % tabs.length);
  next?.focus();
  next?.click();
}

export function Tabs<Id extends string>({ label, tabs, value, onChange }: TabsProps<Id>) {
  return (
    <div className="tabs" role="tablist" aria-label={label} onKeyDown={chooseTabByArrows}>
      {tabs.map((tab) => (
        <button
          key={tab.id}
          type="button"
          className="tab"
          role="tab"
          aria-selected={tab.id === value}
          onClick={() => onChange(tab.id)}
        >
          {tab.label}
          {tab.count !== undefined && <span className="aside">{tab.count}</span>}
        </button>
      ))}
    </div>
  );
}
