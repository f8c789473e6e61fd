/*
 * Draws the right-hand pane: its resize handle, its header and one panel for each open tab. The
 * panels are rendered together and the active id decides which one shows, so switching tabs hides
 * a panel instead of destroying it. A tab's `view` picks the content, and each panel has its own
 * boundary whose close action closes that tab.
 */
import './workspace.css';

import { memo } from 'react';
import { useFittedSize } from '../../shell/fitted-panes.ts';
import { SurfaceBoundary } from '../../shell/Surface.tsx';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { selectTabs } from '../../shell/state/selectors.ts';
import type { WorkspaceTab } from '../../shell/state/shell-state.ts';
import { InspectorPanel } from '../inspector/InspectorPanel.tsx';
import { QuickChatPanel } from '../quick-chat/QuickChatPanel.tsx';
import { PaneHandle } from './PaneHandle.tsx';
import { workspaceEdge } from './pane-edges.ts';
import { StartPage } from './StartPage.tsx';
import { ToolPanel } from './ToolPanel.tsx';
import { tabTitle } from './views.ts';
import { WorkspaceHeader } from './WorkspaceHeader.tsx';

interface TabProps {
  tab: WorkspaceTab;
  visible: boolean;
}

/**
 * The inspector and the quick chat are unmounted while hidden. Tool panels stay mounted and learn
 * from `visible` whether they show. A `home` tab is the browser tool with a start page, so React
 * can keep the same component when the tab's view turns from `home` to `browser`.
 */
function TabContent({ tab, visible }: TabProps) {
  if (tab.view === 'professional') return visible && <InspectorPanel />;
  if (tab.view === 'side-chat') return visible && <QuickChatPanel />;
  if (tab.view !== 'home') return <ToolPanel tool={tab.view} tab={tab} visible={visible} />;
  return <ToolPanel tool="browser" tab={tab} visible={visible} startPage={<StartPage />} />;
}

/** A tab behind another stays mounted, and so keeps its page or its open files. */
const TabPanel = memo(({ tab, visible }: TabProps) => {
  const shell = useShell();
  return (
    <div className="tool-panel" role="tabpanel" aria-label={tabTitle(tab)} hidden={!visible}>
      <SurfaceBoundary subject={tab.view} onClose={() => shell.closeTab(tab.id)}>
        <TabContent tab={tab} visible={visible} />
      </SurfaceBoundary>
    </div>
  );
});

/**
 * A component of its own, so that a new width redraws the handle and not the tabs. The open
 * sidebar counts because its minimum width is taken from the room left for the workspace.
 */
function WidthHandle() {
  const shell = useShell();
  return (
    <PaneHandle
      edge={workspaceEdge(useShellState((state) => state.sidebarOpen))}
      size={useFittedSize('rightWorkspaceWidth')}
      onResize={shell.resizeRightWorkspace}
      onClose={shell.closeRightWorkspace}
    />
  );
}

export function RightWorkspace() {
  const { tabs, activeTabId } = useShellState(selectTabs);
  const expanded = useShellState((state) => state.rightWorkspaceExpanded);
  return (
    <aside className="workspace" aria-label="右侧工作区">
      {!expanded && <WidthHandle />}
      <WorkspaceHeader />
      {tabs.map((tab) => (
        <TabPanel key={tab.id} tab={tab} visible={tab.id === activeTabId} />
      ))}
    </aside>
  );
}
