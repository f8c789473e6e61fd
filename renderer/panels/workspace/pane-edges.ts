// How the right workspace and the bottom drawer answer to their handles.

import { clamp } from '../../../contracts/values.ts';
import {
  clampSidePanelWidth,
  clampToolDrawerHeight,
  rubberBand,
  sidebarMinWidth,
  sidePanelMaxWidth,
  sidePanelMinWidth,
  taskMinWidth,
  toolDrawerMaxHeight,
  toolDrawerMinHeight,
  windowSize,
} from '../../kit/kit.ts';

export interface PaneEdge {
  dimension: 'width' | 'height';
  label: string;
  tooltip: string;
  min: number;
  max: () => number;
  /** A drag that proposes this size or less closes the pane. */
  collapseAt: number;
  /** What a double-click restores. */
  restoredSize: number;
  keySteps: Readonly<Record<string, number>>;
  draggingClass: string;
  armedClass: string;
  /** The size shown while a drag proposes one, and the size kept when it ends there. */
  shown: (proposed: number) => number;
  kept: (proposed: number) => number;
}

const DRAWER_GIVE_PX = 14;
const DRAWER_GIVE_SHARE = 0.18;

export function workspaceEdge(sidebarOpen: boolean): PaneEdge {
  const room = () => clampSidePanelWidth(windowSize().width - (sidebarOpen ? sidebarMinWidth : 0) - taskMinWidth);
  return {
    dimension: 'width',
    label: '调整右侧工作区宽度',
    tooltip: '连续拖动调整宽度；继续缩小可关闭',
    min: sidePanelMinWidth,
    max: () => sidePanelMaxWidth,
    collapseAt: 250,
    restoredSize: 420,
    keySteps: { ArrowLeft: 10, ArrowRight: -10 },
    draggingClass: 'resizing-inspector',
    armedClass: 'inspector-collapse-armed',
    shown: (proposed) => Math.min(rubberBand(proposed, sidePanelMinWidth), room()),
    kept: (proposed) => clampSidePanelWidth(proposed, room()),
  };
}

export const drawerEdge: PaneEdge = {
  dimension: 'height',
  label: '调整底部面板高度',
  tooltip: '上下拖动调整高度；越过最低阻力后松手关闭；双击恢复默认',
  min: toolDrawerMinHeight,
  max: toolDrawerMaxHeight,
  collapseAt: 96,
  restoredSize: 300,
  keySteps: { ArrowUp: 12, ArrowDown: -12 },
  draggingClass: 'resizing-tool-drawer',
  armedClass: 'tool-drawer-collapse-armed',
  shown: (proposed) => {
    const allowed = clamp(proposed, toolDrawerMinHeight, toolDrawerMaxHeight());
    return allowed + clamp((proposed - allowed) * DRAWER_GIVE_SHARE, -DRAWER_GIVE_PX, DRAWER_GIVE_PX);
  },
  kept: clampToolDrawerHeight,
};
