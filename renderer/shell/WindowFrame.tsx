/*
 * Lays out the whole window. `Grid` turns the shell state into class names and CSS sizes, and the
 * regions inside it each subscribe to their own part of that state, drawing nothing while it is
 * off. `WindowFrame` reads no state through a selector itself, so opening a drawer or a dialog
 * renders the region concerned and not its neighbours.
 */
import type { CSSProperties, ReactNode } from 'react';
import { classNames, isMacPlatform } from '../kit/kit.ts';
import { ApprovalDialog } from '../task/ApprovalDialog.tsx';
import { AppTitlebar } from './AppTitlebar.tsx';
import { ThemeWallpaper } from './appearance/ThemeWallpaper.tsx';
import { TaskDialogs } from './dialogs/TaskDialogs.tsx';
import { CommandPalette } from './palette/CommandPalette.tsx';
import { useFittedSize } from './fitted-panes.ts';
import { RecoveryBanner } from './RecoveryBanner.tsx';
import { Surface } from './Surface.tsx';
import { useShell, useShellState } from './shell-context.ts';
import { Sidebar } from './sidebar/Sidebar.tsx';
import {
  selectDarkAppearance,
  selectHasWallpaper,
  selectOutputPanelDocked,
  selectRightPaneView,
  selectSidebarHidden,
  selectSidebarPeeking,
} from './state/selectors.ts';
import type { ShellState } from './state/shell-state.ts';
import type { SurfaceId } from './surfaces.ts';
import { OutputPanel, TaskSurface } from './TaskSurface.tsx';

/**
 * Folds the flags into one string, so a state change that touches none of them yields an equal
 * value. The style sheets can then depend on the root element alone.
 */
function frameClasses(state: ShellState): string {
  // `rightWorkspaceExpanded` may stay set while no right pane is shown; tying its class to this
  // flag keeps it without effect until a pane is back.
  const withRightWorkspace = selectRightPaneView(state) !== undefined;
  return classNames(
    'shell',
    isMacPlatform ? 'platform-macos' : 'platform-windows',
    withRightWorkspace && 'with-right-workspace',
    withRightWorkspace && state.rightWorkspaceExpanded && 'right-workspace-expanded',
    selectOutputPanelDocked(state) && 'with-output-panel',
    state.bottomTool && 'with-bottom-tool',
    state.page && 'workspace-page-open',
    selectSidebarHidden(state) && 'sidebar-closed',
    selectSidebarPeeking(state) && 'sidebar-peek',
    selectHasWallpaper(state) && 'has-wallpaper',
    selectDarkAppearance(state) ? 'appearance-dark' : 'appearance-light',
    `motion-${state.appearance.motion}`,
  );
}

/** Its regions come as children, so a change of flags or sizes renders this one element and nothing in it. */
function Grid({ children }: { children: ReactNode }) {
  const rightWidth = `${useFittedSize('rightWorkspaceWidth')}px`;
  // The added index type admits custom properties, which `CSSProperties` does not declare. Two of
  // them share `rightWidth`, so the inspector and the right workspace cannot differ in width.
  const sizes: CSSProperties & Record<`--${string}`, string> = {
    '--sidebar-width': `${useFittedSize('sidebarWidth')}px`,
    '--inspector-width': rightWidth,
    '--right-workspace-width': rightWidth,
    '--docked-tool-height': `${useFittedSize('toolDrawerHeight')}px`,
  };
  return (
    <div className={useShellState(frameClasses)} style={sizes}>
      {children}
    </div>
  );
}

/**
 * `when` may return any value, but only its truth is kept. If `bottomTool` changes from `files` to
 * `terminal`, the result stays true and the surface stays mounted; it has to read the new tool
 * from the state itself.
 */
function Slot({ id, when, onClose }: { id: SurfaceId; when: (state: ShellState) => unknown; onClose: () => void }) {
  return useShellState((state) => Boolean(when(state))) && <Surface id={id} onClose={onClose} />;
}

function DockedOutputPanel() {
  return useShellState(selectOutputPanelDocked) && <OutputPanel presentation="docked" />;
}

function SidebarEdge() {
  const shell = useShell();
  // The strip exists only while the sidebar is closed and the window maximized. Entering it starts
  // the peek and leaving it ends the peek.
  const shown = useShellState((state) => !state.sidebarOpen && state.maximized);
  return (
    shown && (
      <div className="sidebar-edge" onPointerEnter={shell.startSidebarPeek} onPointerLeave={shell.endSidebarPeek} />
    )
  );
}

/**
 * The state holds only the ids of a task and an approval, and the records are looked up afresh. If
 * either is gone, the dialog disappears without having been closed. The key gives a following
 * approval a new dialog, so nothing entered for one carries over to the next.
 */
function ApprovalPrompt() {
  const shell = useShell();
  const approvalId = useShellState((state) => state.approvalPrompt?.approvalId);
  const task = useShellState(({ listedTasks, approvalPrompt }) =>
    approvalPrompt ? listedTasks.find(({ id }) => id === approvalPrompt.taskId) : undefined,
  );
  const approval = task?.approvals.find(({ id }) => id === approvalId);
  if (!task || !approval) return null;
  return (
    <ApprovalDialog
      key={approval.id}
      task={task}
      approval={approval}
      onResolved={shell.applyTaskUpdate}
      onClose={() => shell.closeApproval(approval.id)}
      onToast={shell.showToast}
    />
  );
}

function Palette() {
  const palette = useShellState((state) => state.palette);
  return palette && <CommandPalette mode={palette.mode} initialQuery={palette.query} />;
}

export function WindowFrame() {
  const shell = useShell();
  return (
    <Grid>
      <ThemeWallpaper />
      <AppTitlebar />
      <RecoveryBanner />
      <Sidebar />
      <TaskSurface />
      <DockedOutputPanel />
      <Slot id="rightWorkspace" when={selectRightPaneView} onClose={shell.closeRightWorkspace} />
      <Slot id="toolDrawer" when={(state) => state.bottomTool} onClose={shell.toggleBottomPanel} />
      <SidebarEdge />
      <Slot id="settings" when={(state) => state.settingsSection} onClose={shell.closeSettings} />
      <Slot id="account" when={(state) => state.accountOpen} onClose={shell.closeAccount} />
      <Slot id="markdownViewer" when={(state) => state.markdownPreview} onClose={shell.closeMarkdownViewer} />
      <ApprovalPrompt />
      <Palette />
      <TaskDialogs />
    </Grid>
  );
}
