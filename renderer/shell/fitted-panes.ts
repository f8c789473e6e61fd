/*
 * Works out the size a pane can have in the current window without changing the stored one. Each
 * fit takes the shell state and window width, and useFittedSize runs it again when either changes.
 */
import { useSyncExternalStore } from 'react';
import {
  clampSidebarWidth,
  clampSidePanelWidth,
  clampToolDrawerHeight,
  onWindowResize,
  sidebarMinWidth,
  sidePanelMinWidth,
  taskMinWidth,
  windowSize,
} from '../kit/kit.ts';
import { useShellState } from './shell-context.ts';
import { selectRightAreaShown } from './state/selectors.ts';
import type { ShellState } from './state/shell-state.ts';

type Pane = 'sidebarWidth' | 'rightWorkspaceWidth' | 'toolDrawerHeight';

const fits: Record<Pane, (state: ShellState, windowWidth: number) => number> = {
  sidebarWidth: (state, windowWidth) => {
    const rightPane = selectRightAreaShown(state) ? sidePanelMinWidth : 0;
    // The room left after the task area and the other pane's minimum is itself clamped before it
    // serves as the limit for the chosen width.
    return clampSidebarWidth(state.sidebarWidth, clampSidebarWidth(windowWidth - taskMinWidth - rightPane));
  },
  rightWorkspaceWidth: (state, windowWidth) => {
    const sidebar = state.sidebarOpen ? sidebarMinWidth : 0;
    return clampSidePanelWidth(state.rightWorkspaceWidth, clampSidePanelWidth(windowWidth - taskMinWidth - sidebar));
  },
  toolDrawerHeight: ({ toolDrawerHeight }) => clampToolDrawerHeight(toolDrawerHeight),
};

const windowWidth = () => windowSize().width;
const windowHeight = () => windowSize().height;

/** The size that a pane has in this window. The one that the user chose is kept, and is back as soon as there is room. */
export function useFittedSize(pane: Pane): number {
  const width = useSyncExternalStore(onWindowResize, windowWidth);
  // The result is unused: the drawer's fit takes no window height as argument, so this
  // subscription is what redraws it when the height changes.
  useSyncExternalStore(onWindowResize, windowHeight);
  return useShellState((state) => fits[pane](state, width));
}
