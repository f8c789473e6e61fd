/*
 * A separator handle that changes the sidebar's width by pointer, arrow keys or double click.
 * During a drag only the inline width of the parent element changes; the shell learns the result
 * once, when the drag ends, and either takes the new width or hides the sidebar. Key steps and the
 * double click go straight to the shell.
 */
import type { KeyboardEvent, PointerEvent } from 'react';
import {
  clampSidebarWidth,
  rubberBand,
  sidebarDefaultWidth,
  sidebarMaxWidth,
  sidebarMinWidth,
  sidePanelMinWidth,
  startPointerDrag,
  taskMinWidth,
  windowSize,
} from '../../kit/kit.ts';
import { useFittedSize } from '../fitted-panes.ts';
import { useShell } from '../shell-context.ts';
import { selectRightPaneView } from '../state/selectors.ts';

const COLLAPSE_WIDTH_PX = 180;
const KEY_STEPS_PX: Record<string, number> = { ArrowLeft: -10, ArrowRight: 10 };
const ARMED_CLASS = 'sidebar-collapse-armed';

export function SidebarResizer() {
  const shell = useShell();
  const width = useFittedSize('sidebarWidth');

  // Read at the moment of use, since both the window's width and the presence of a right pane can
  // change between renders.
  const maximumWidth = () => {
    const rightPane = selectRightPaneView(shell.store.get()) ? sidePanelMinWidth : 0;
    return clampSidebarWidth(windowSize().width - rightPane - taskMinWidth);
  };

  const startDrag = (press: PointerEvent<HTMLElement>) => {
    const sidebar = press.currentTarget.parentElement;
    // Fixed for the whole drag, so the preview and the final width obey the same limit.
    const maximum = maximumWidth();
    startPointerDrag(press, {
      bodyClass: 'resizing-sidebar',
      // The element's own width, not the shell's variable: that is inherited, and every element would be styled anew.
      onFrame: ({ left }) => {
        sidebar?.style.setProperty('width', `${Math.min(rubberBand(width + left, sidebarMinWidth), maximum)}px`);
        document.body.classList.toggle(ARMED_CLASS, width + left <= COLLAPSE_WIDTH_PX);
      },
      onEnd: ({ left }) => {
        // Both traces of the preview go before the result is stored; an inline width left behind
        // would override the one from the style sheet.
        document.body.classList.remove(ARMED_CLASS);
        sidebar?.style.removeProperty('width');
        // A press that ends where it began, as in each half of a double click, stores nothing.
        if (left === 0) return;
        // From a width of 240, a drag of -70 gives 170 and hides the sidebar, while -50 gives 190
        // and is clamped and stored.
        if (width + left <= COLLAPSE_WIDTH_PX) shell.showSidebar(false);
        else shell.resizeSidebar(clampSidebarWidth(width + left, maximum));
      },
    });
  };

  const stepByKey = (event: KeyboardEvent) => {
    const step = KEY_STEPS_PX[event.key];
    // Other keys leave before `preventDefault`, so Tab still moves the focus on.
    if (!step) return;
    event.preventDefault();
    shell.resizeSidebar(clampSidebarWidth(width + step, maximumWidth()));
  };

  return (
    <div
      className="handle"
      role="separator"
      tabIndex={0}
      aria-label="调整左侧栏宽度"
      aria-orientation="vertical"
      aria-valuemin={sidebarMinWidth}
      aria-valuemax={sidebarMaxWidth}
      aria-valuenow={Math.round(width)}
      title="连续拖动调整宽度；双击恢复默认"
      onPointerDown={startDrag}
      onKeyDown={stepByKey}
      onDoubleClick={() => shell.resizeSidebar(sidebarDefaultWidth)}
    />
  );
}
