/*
 * Draws a goal's progress as a bar with a text beside it, counting completed steps, or going by
 * the goal's status when there are none.
 */
import './goal.css';

import type { GoalStatus, PlanStepStatus } from '../../../contracts/task.ts';

interface GoalProgressProps {
  status: GoalStatus;
  steps: readonly { status: PlanStepStatus }[];
  /** Follows the count of steps. */
  unit?: string;
}

export function GoalProgress({ status, steps, unit = '' }: GoalProgressProps) {
  const done = steps.filter((step) => step.status === 'completed').length;
  const withoutSteps = status === 'completed' ? 100 : 0;
  // Checking the length first avoids dividing by zero. Two of three steps give 67; without steps a
  // completed goal gives 100 and any other 0.
  const percent = steps.length > 0 ? Math.round((done / steps.length) * 100) : withoutSteps;
  return (
    <p className="goal-progress">
      <progress aria-label="目标进度" max={100} value={percent} />
      <span className="aside">{steps.length > 0 ? `${done}/${steps.length}${unit}` : `${percent}%`}</span>
    </p>
  );
}
