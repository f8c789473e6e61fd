import './goal.css';

import { XIcon } from '@phosphor-icons/react';
import { IconButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { selectListedTask } from '../../shell/state/selectors.ts';
import { useEscape } from '../pieces/pieces.ts';
import { GoalPlanForm } from './GoalPlanForm.tsx';

/** Stands in the conversation's place. The shell mounts it anew for each task. */
export function GoalPlanEditor() {
  const shell = useShell();
  const task = useShellState(selectListedTask);
  const isCovered = useShellState((state) => state.settingsSection !== undefined || state.accountOpen);
  const close = () => shell.closePage('goal');
  useEscape(close, !isCovered);
  return (
    <section className="goal-editor" aria-label="任务目标与执行计划">
      <header>
        <div>
          <h1>任务目标与执行计划</h1>
          <p className="hint">跨轮次保持方向，计划状态会进入每次智能体运行</p>
        </div>
        <IconButton label="返回任务" onClick={close}>
          <XIcon />
        </IconButton>
      </header>
      <GoalPlanForm task={task} onClose={close} />
    </section>
  );
}
