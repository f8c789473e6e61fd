/*
 * Draws the content of a new tab: a short invitation and a button for each tool that can be opened
 * from there. The rows come from one table, while their icons and labels come from
 * `workspaceViews`. A click goes to the shell, which opens the tool.
 */
import { GlobeIcon } from '@phosphor-icons/react';
import type { ShortcutCommandId } from '../../../contracts/shortcuts.ts';
import { shortcutHint } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import type { ToolView } from '../../shell/state/shell-state.ts';
import { ViewIcon } from './ViewIcon.tsx';
import { workspaceViews } from './views.ts';

/**
 * Shown in this order. `view` is also the React key and so must not repeat, and an entry without
 * `command` gets no key hint. `side-chat` is added to the type because it is opened by its own
 * shell method, not by `openTool`.
 */
const startEntries: { view: ToolView | 'side-chat'; command?: ShortcutCommandId }[] = [
  { view: 'files' },
  { view: 'side-chat', command: 'quickChat' },
  { view: 'browser' },
  { view: 'terminal', command: 'toggleTerminal' },
  { view: 'analysis' },
  { view: 'ocr' },
];

/** What a new tab shows. */
export function StartPage() {
  const shell = useShell();
  // Read from the state so that the hints follow a shortcut that the user has changed.
  const overrides = useShellState((state) => state.settings.shortcutOverrides);
  return (
    <div className="workspace-body start-page">
      <div className="empty">
        <GlobeIcon weight="light" />
        <h2>新标签页</h2>
        <p>输入网址或搜索内容，也可以打开任务工具。</p>
      </div>
      <div role="group" aria-label="右侧工作区功能">
        {startEntries.map(({ view, command }) => (
          <button
            key={view}
            type="button"
            className="row"
            onClick={() => (view === 'side-chat' ? shell.openSideChat() : shell.openTool(view))}
          >
            <ViewIcon view={view} />
            <span className="label">{workspaceViews[view].label}</span>
            {command && <kbd>{shortcutHint(overrides, command)}</kbd>}
          </button>
        ))}
      </div>
    </div>
  );
}
