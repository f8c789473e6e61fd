// The pages and panels that load on first use.

import type { ComponentType, ReactNode } from 'react';
import type { Task } from '../../contracts/task.ts';
import { surface } from './lazy-surface.tsx';
import type { ToolView, WorkspaceTab } from './state/shell-state.ts';

export type SurfaceId =
  // Direct children of `main.task`
  | 'customize'
  | 'library'
  | 'images'
  | 'research'
  | 'automations'
  | 'goal'
  // Direct children of the window's grid
  | 'rightWorkspace'
  | 'toolDrawer'
  | 'settings'
  | 'account'
  | 'markdownViewer';

export interface ToolPanelProps {
  task: Task;
  /** The tab that holds the panel; absent in the bottom drawer. */
  tab?: WorkspaceTab;
  /** False while the panel's tab lies behind another. */
  visible: boolean;
  /** Given to the browser of a new tab, which the agent does not drive: what shows while it has no address. */
  startPage?: ReactNode;
}

/** These take no properties: they read the shell's state and call its operations. */
export const surfaces: Record<SurfaceId, ComponentType> = {
  customize: surface(() => import('../panels/extensions/CustomizePage.tsx'), 'CustomizePage'),
  library: surface(() => import('./library/LibraryPage.tsx'), 'LibraryPage'),
  images: surface(() => import('./library/ImagesPage.tsx'), 'ImagesPage'),
  automations: surface(() => import('../panels/automations/AutomationCenter.tsx'), 'AutomationCenter'),
  account: surface(() => import('../panels/vault/LocalAccountPage.tsx'), 'LocalAccountPage'),
  research: surface(() => import('../panels/research/ResearchLibraryPage.tsx'), 'ResearchLibraryPage'),
  goal: surface(() => import('../panels/goal/GoalPlanEditor.tsx'), 'GoalPlanEditor'),
  rightWorkspace: surface(() => import('../panels/workspace/RightWorkspace.tsx'), 'RightWorkspace'),
  toolDrawer: surface(() => import('../panels/workspace/ToolDrawer.tsx'), 'ToolDrawer'),
  settings: surface(() => import('../panels/settings/SettingsPage.tsx'), 'SettingsPage'),
  markdownViewer: surface(() => import('../panels/previews/MarkdownViewer.tsx'), 'MarkdownViewer'),
};

/** Shown by the right workspace and by the bottom drawer. */
export const toolPanels: Record<ToolView, ComponentType<ToolPanelProps>> = {
  files: surface(() => import('../panels/files/WorkspaceBrowser.tsx'), 'WorkspaceBrowser'),
  browser: surface(() => import('../panels/browser/BrowserPanel.tsx'), 'BrowserPanel'),
  ocr: surface(() => import('../panels/ocr/OcrPanel.tsx'), 'OcrPanel'),
  analysis: surface(() => import('../panels/analysis/AnalysisPanel.tsx'), 'AnalysisPanel'),
  preview: surface(() => import('../panels/workspace/DeliverablesPanel.tsx'), 'DeliverablesPanel'),
  changes: surface(() => import('../panels/git/ChangesPanel.tsx'), 'ChangesPanel'),
  terminal: surface(() => import('../panels/terminal/TerminalPanel.tsx'), 'TerminalPanel'),
};
