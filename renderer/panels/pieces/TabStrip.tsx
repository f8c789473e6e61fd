/*
 * Draws tabs that can each have a close button, while the caller holds the list and the active id.
 * Clicks and keys only report through `onActivate` and `onClose`. Once the new `activeId` is
 * rendered, the layout effect scrolls its tab into view, and it does so again whenever the strip's
 * size changes.
 */
import { XIcon } from '@phosphor-icons/react';
import { type ReactNode, useLayoutEffect, useRef, type WheelEvent } from 'react';
import { clickOnEnterOrSpace, FileName, IconButton } from '../../kit/kit.ts';
import { chooseTabByArrows } from './Tabs.tsx';

export interface StripTab<Id extends string> {
  id: Id;
  icon: ReactNode;
  title: string;
  tooltip?: string;
  /** The name of its close button. Without one the tab has none. */
  closeLabel?: string;
}

interface TabStripProps<Id extends string> {
  label: string;
  tabs: readonly StripTab<Id>[];
  activeId: string;
  onActivate: (id: Id) => void;
  onClose: (id: Id) => void;
}

/**
 * Keeps the scroll position between the one that just shows the tab's right edge and the one that
 * puts its left edge at the start. In a strip 300 wide, a tab at 400 that is 100 wide allows 200
 * to 400: 0 becomes 200, 250 stays, 450 becomes 400. For a tab wider than the strip the outer
 * `min` wins, so its beginning shows. `offsetLeft` has to count from the strip's own edge for this
 * to hold.
 */
function scrollToActiveTab(strip: HTMLElement): void {
  const tab = strip.querySelector<HTMLElement>('[aria-selected="true"]');
  if (!tab) return;
  const leastScroll = tab.offsetLeft + tab.offsetWidth - strip.clientWidth;
  strip.scrollLeft = Math.min(Math.max(strip.scrollLeft, leastScroll), tab.offsetLeft);
}

/**
 * An ordinary wheel turns only vertically, so its movement is applied to the horizontal scroll.
 */
function scrollSideways({ currentTarget, deltaY }: WheelEvent): void {
  currentTarget.scrollLeft += deltaY;
}

/** A row of tabs that scrolls just enough to keep the active one in view. */
export function TabStrip<Id extends string>({ label, tabs, activeId, onActivate, onClose }: TabStripProps<Id>) {
  const ref = useRef<HTMLDivElement>(null);
  // Joined into one string, the titles compare by value. A new `tabs` array with the same titles
  // then leaves the observer alone, while a changed title, which can move the tabs, scrolls anew.
  const titles = tabs.map(({ title }) => title).join('\n');
  useLayoutEffect(() => {
    const strip = ref.current;
    if (!strip) return undefined;
    // An observer also reports the size that it finds at the start.
    const observer = new ResizeObserver(() => scrollToActiveTab(strip));
    observer.observe(strip);
    return () => observer.disconnect();
  }, [activeId, titles]);

  return (
    <div
      ref={ref}
      className="workspace-tabs"
      role="tablist"
      aria-label={label}
      onKeyDown={chooseTabByArrows}
      onWheel={scrollSideways}
    >
      {tabs.map(({ id, icon, title, tooltip = title, closeLabel }) => (
        <div
          key={id}
          className="row"
          role="tab"
          tabIndex={0}
          aria-label={title}
          aria-selected={id === activeId}
          onClick={() => onActivate(id)}
          onKeyDown={clickOnEnterOrSpace}
        >
          {icon}
          <span className="label" title={tooltip}>
            <FileName name={title} />
          </span>
          {closeLabel && (
            <IconButton
              className="small"
              label={closeLabel}
              onClick={(event) => {
                // Without this the click would go on to the tab around the button and activate the
                // tab that is being closed.
                event.stopPropagation();
                onClose(id);
              }}
            >
              <XIcon />
            </IconButton>
          )}
        </div>
      ))}
    </div>
  );
}
