/*
 * Switches between the review of the Git repository and the recorded changes of a task. The choice
 * is held in the details of the hosting tab, not in local state, so without a tab the panel stays
 * on git and a switch has no effect. The tab strip and the button inside the Git panel both go
 * through setSource.
 */
import './git.css';

import { useShell } from '../../shell/shell-context.ts';
import type { ChangesSource } from '../../shell/state/shell-state.ts';
import type { ToolPanelProps } from '../../shell/surfaces.ts';
import { TaskChangesPanel } from '../changes/TaskChangesPanel.tsx';
import { Tabs } from '../pieces/pieces.ts';
import { GitReviewPanel } from './GitReviewPanel.tsx';

/** The two sources of a task's changes: its repository, and what the agent's tools have recorded. */
export function ChangesPanel({ task, tab }: ToolPanelProps) {
  const shell = useShell();
  // A tab that was never switched has no source yet and opens on git.
  const source = tab?.changesSource ?? 'git';
  const setSource = (changesSource: ChangesSource) => tab && shell.mergeTabDetails(tab.id, { changesSource });
  return (
    <div className="workspace-body">
      <Tabs
        label="变更来源"
        tabs={[
          { id: 'git', label: 'Git 仓库' },
          { id: 'task', label: 'Quillfen 记录', count: task.changes.length },
        ]}
        value={source}
        onChange={setSource}
      />
      {/* After a hand-off it is another checkout. */}
      {source === 'git' ? (
        <GitReviewPanel key={task.workspacePath} task={task} onShowRecords={() => setSource('task')} />
      ) : (
        <TaskChangesPanel task={task} />
      )}
    </div>
  );
}
