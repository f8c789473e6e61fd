/*
 * Gives each view of the right pane its label and icon, and derives the title of a tab from them.
 */
import {
  BrowserIcon,
  ChartLineIcon,
  ChatCircleIcon,
  FilesIcon,
  FileTextIcon,
  GitDiffIcon,
  GlobeIcon,
  type Icon,
  ScanIcon,
  TargetIcon,
  TerminalWindowIcon,
} from '@phosphor-icons/react';
import type { RightPaneView, WorkspaceTab } from '../../shell/state/shell-state.ts';

/**
 * A `Record` over the whole union, so a view added to `RightPaneView` without an entry here fails
 * the type check.
 */
export const workspaceViews: Record<RightPaneView, { label: string; icon: Icon }> = {
  home: { label: '新标签页', icon: GlobeIcon },
  professional: { label: '任务控制与专业依据', icon: TargetIcon },
  'side-chat': { label: '侧边聊天', icon: ChatCircleIcon },
  files: { label: '文件', icon: FilesIcon },
  browser: { label: '浏览器', icon: BrowserIcon },
  terminal: { label: '终端', icon: TerminalWindowIcon },
  ocr: { label: '文档视觉识读', icon: ScanIcon },
  analysis: { label: '可复现分析', icon: ChartLineIcon },
  preview: { label: '成果', icon: FileTextIcon },
  changes: { label: '变更审查', icon: GitDiffIcon },
};

/**
 * The tab's own title wins. A missing or empty one falls back to the label, so an untitled `files`
 * tab reads 文件.
 */
export function tabTitle({ title, view }: WorkspaceTab): string {
  return title || workspaceViews[view].label;
}
