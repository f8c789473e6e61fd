/*
 * Keeps the side panes within the window, so that the task in the middle keeps its minimum width
 * beside either of them.
 */
import {
  clampSidebarWidth,
  clampSidePanelWidth,
  clampToolDrawerHeight,
  sidebarMinWidth,
  sidePanelMinWidth,
  taskMinWidth,
  windowSize,
} from '../../kit/kit.ts';
import { selectRightAreaShown } from './selectors.ts';
import type { ShellState } from './shell-state.ts';
import type { StateChange } from './shell-store.ts';

/**
 * Each limit reserves the other pane's minimum, not its present width, and nothing while that pane
 * is hidden.
 */
export function fitPanes(state: ShellState): StateChange {
  const room = windowSize().width - taskMinWidth;
  const sidebarMax = clampSidebarWidth(room - (selectRightAreaShown(state) ? sidePanelMinWidth : 0));
  const rightMax = clampSidePanelWidth(room - (state.sidebarOpen ? sidebarMinWidth : 0));
  return {
    sidebarWidth: clampSidebarWidth(state.sidebarWidth, sidebarMax),
    rightWorkspaceWidth: clampSidePanelWidth(state.rightWorkspaceWidth, rightMax),
    toolDrawerHeight: clampToolDrawerHeight(state.toolDrawerHeight),
  };
}

/**
 * Only showing or hiding a side counts here; a mere change of width or of the window's size yields
 * undefined.
 */
export function fitPanesOnChange(state: ShellState, before: ShellState): StateChange | undefined {
  const changed =
    state.sidebarOpen !== before.sidebarOpen || selectRightAreaShown(state) !== selectRightAreaShown(before);
  return changed ? fitPanes(state) : undefined;
}
