/*
 * Sums up a task's goal in the inspector: its status, objective, progress and the step in
 * progress. The plan appears only as part of a goal, so a task with a plan but no goal gets the
 * same invitation to set one as an empty task. Both the header action and that invitation lead to
 * the goal editor.
 */
import { CheckCircleIcon, TargetIcon, WarningIcon } from '@phosphor-icons/react';
import type { ReactNode } from 'react';
import type { GoalStatus, Task } from '../../../contracts/task.ts';
import { classNames, TextButton } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { GoalProgress } from '../goal/GoalProgress.tsx';
import { goalStatusLabels } from '../goal/goal-draft.ts';
import { InspectorSection } from './InspectorSection.tsx';

/**
 * An active goal has no tone, so `classNames` is handed undefined for it.
 */
const statusSigns: Record<GoalStatus, { icon: ReactNode; tone?: string }> = {
  active: { icon: <TargetIcon /> },
  blocked: { icon: <WarningIcon />, tone: 'caution' },
  completed: { icon: <CheckCircleIcon />, tone: 'good' },
};

export function GoalSection({ task: { goal, plan } }: { task: Task }) {
  // Used directly as a click handler, it runs without the shell as its `this` and receives the
  // click event as an argument.
  const { openGoal } = useShell();
  const steps = plan?.steps ?? [];
  // Only the first match is shown, which is enough because editing keeps at most one step in
  // progress.
  const current = steps.find(({ status }) => status === 'in_progress');
  const action = (
    <TextButton className="quiet small" onClick={openGoal}>
      {goal ? '管理' : '设定'}
    </TextButton>
  );
  return (
    <InspectorSection title="持久目标" action={action}>
      {goal ? (
        <div className="inspector-goal">
          <span className={classNames('sign', statusSigns[goal.status].tone)}>
            {statusSigns[goal.status].icon}
            {goalStatusLabels[goal.status]}
          </span>
          <p className="objective">{goal.objective}</p>
          <GoalProgress status={goal.status} steps={steps} />
          {current && <p className="hint">当前：{current.title}</p>}
        </div>
      ) : (
        <button type="button" className="row inspector-entry" onClick={openGoal}>
          <TargetIcon />
          <span>
            设定长期目标
            <small>跨轮次保持方向，并让计划随执行更新</small>
          </span>
        </button>
      )}
    </InspectorSection>
  );
}
