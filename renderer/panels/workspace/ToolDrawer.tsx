/*
 * Draws the bottom panel, which holds one tool at a time. The shell's `bottomTool` is the state
 * behind it: undefined means closed, and any other value names the tool shown. The tabs, the close
 * buttons and the resize handle change it through `setBottomTool`, so the tabs are a fixed choice
 * of tools and not a list of open documents.
 */
import { type StripTab, TabStrip } from '../pieces/pieces.ts';
import './workspace.css';

import { PlusIcon, XIcon } from '@phosphor-icons/react';
import { baseName, IconButton, shellLabel } from '../../kit/kit.ts';
import { useFittedSize } from '../../shell/fitted-panes.ts';
import { SurfaceBoundary } from '../../shell/Surface.tsx';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { selectListedTask } from '../../shell/state/selectors.ts';
import type { ToolView } from '../../shell/state/shell-state.ts';
import { PaneHandle } from './PaneHandle.tsx';
import { drawerEdge } from './pane-edges.ts';
import { ToolPanel } from './ToolPanel.tsx';
import { ViewIcon } from './ViewIcon.tsx';
import { workspaceViews } from './views.ts';

/**
 * The tabs in drawing order. `ToolView` has further members, such as `analysis` and `ocr`, that
 * get no tab here.
 */
const dockedTools: readonly ToolView[] = ['files', 'preview', 'browser', 'terminal'];

/**
 * The tab strip and the button at the end share `onClose`, so closing the terminal's tab closes
 * the whole drawer.
 */
function DrawerHeader({ tool, onClose }: { tool: ToolView; onClose: () => void }) {
  const shell = useShell();
  // A missing or empty path on the task falls back to the folder in the settings.
  const folder = useShellState((state) => selectListedTask(state).workspacePath || state.settings.workspacePath);
  // The terminal's tab names its shell and folder and gets a close label just while it is the
  // active one; otherwise it carries the plain label like the rest.
  const tabOf = (id: ToolView): StripTab<ToolView> => ({
    id,
    icon: <ViewIcon view={id} />,
    ...(id === 'terminal' && tool === 'terminal'
      ? { title: `${shellLabel} · ${baseName(folder)}`, closeLabel: '关闭终端标签' }
      : { title: workspaceViews[id].label }),
  });
  return (
    <header className="workspace-header">
      <TabStrip
        label="右侧工作区"
        tabs={dockedTools.map(tabOf)}
        activeId={tool}
        onActivate={shell.setBottomTool}
        onClose={onClose}
      />
      {tool === 'terminal' && (
        <IconButton label="新建终端标签" onClick={() => shell.showToast('当前任务终端已处于活动状态')}>
          <PlusIcon />
        </IconButton>
      )}
      <span className="spring" />
      <IconButton label="关闭底部工具面板" onClick={onClose}>
        <XIcon />
      </IconButton>
    </header>
  );
}

/** The panel docked at the bottom of the window. */
export function ToolDrawer() {
  const shell = useShell();
  const tool = useShellState((state) => state.bottomTool);
  const height = useFittedSize('toolDrawerHeight');
  // This return must stay below the hooks above, whose order has to be the same whether the drawer
  // is open or closed.
  if (!tool) return null;
  // With no tool the drawer renders null, so the tool's panel is unmounted and loses the state
  // held in its components.
  const close = () => shell.setBottomTool(undefined);
  return (
    <section className="tool-drawer" aria-label="底部工具面板">
      <PaneHandle edge={drawerEdge} size={height} onResize={shell.resizeToolDrawer} onClose={close} />
      <DrawerHeader tool={tool} onClose={close} />
      <div className="tool-panel" role="tabpanel" aria-label={workspaceViews[tool].label}>
        <SurfaceBoundary subject={tool} onClose={close}>
          <ToolPanel tool={tool} visible />
        </SurfaceBoundary>
      </div>
    </section>
  );
}
