import { FolderOpenIcon } from '@phosphor-icons/react';
import { EmptyState } from '../../kit/kit.ts';
import { useShellState } from '../../shell/shell-context.ts';
import { placeholderTask, selectListedTask } from '../../shell/state/selectors.ts';
import type { ToolView } from '../../shell/state/shell-state.ts';
import { type ToolPanelProps, toolPanels } from '../../shell/surfaces.ts';

/** One tool for the selected task. It starts anew with each task, so nothing of one task shows in another. */
export function ToolPanel({ tool, ...place }: { tool: ToolView } & Omit<ToolPanelProps, 'task'>) {
  const task = useShellState(selectListedTask);
  // A task that has only just been asked for is unknown to the main process.
  const isStored = useShellState(({ creatingTaskIds }) => !creatingTaskIds.includes(task.id));
  const Panel = toolPanels[tool];
  if (task === placeholderTask) {
    return (
      <div className="workspace-body">
        <EmptyState icon={FolderOpenIcon} title="还没有任务" text="请先打开项目文件夹，再新建任务。" />
      </div>
    );
  }
  return isStored && <Panel key={task.id} task={task} {...place} />;
}
