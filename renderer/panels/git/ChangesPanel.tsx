import './git.css';

import { useState } from 'react';
import type { Task } from '../../../contracts/task.ts';
import { TaskChangesPanel } from '../changes/TaskChangesPanel.tsx';
import { Tabs } from '../pieces/pieces.ts';
import { GitReviewPanel } from './GitReviewPanel.tsx';

/** The two sources of a task's changes: its repository, and what the agent's tools have recorded. */
export function ChangesPanel({ task }: { task: Task }) {
  const [source, setSource] = useState<'git' | 'task'>('git');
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
