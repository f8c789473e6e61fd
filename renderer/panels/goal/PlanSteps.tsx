/*
 * Lists the plan's steps as editable rows and reports each change as a whole new array through
 * `onChange`, holding no state itself. Edits go through `withChangedStep`, which sets another
 * running step back to pending when one is put in progress.
 */
import { CheckIcon, TrashIcon } from '@phosphor-icons/react';
import { IconButton } from '../../kit/kit.ts';
import { Select } from '../pieces/pieces.ts';
import { type DraftStep, stepStatusLabels, withChangedStep } from './goal-draft.ts';

const MAX_TITLE_CHARACTERS = 1_000;

export function PlanSteps({ steps, onChange }: { steps: DraftStep[]; onChange: (steps: DraftStep[]) => void }) {
  if (steps.length === 0) {
    return (
      <div className="plan-steps">
        <p>尚未拆分执行步骤</p>
        <p className="hint">复杂任务可建立 3–8 个可核验步骤；智能体也会在运行中维护进度。</p>
      </div>
    );
  }
  // Rows are matched by `key`, not by position, so deleting step 2 of 3 renumbers the last row but
  // keeps its input. A row without a stored id takes the focus when it mounts, which puts the
  // cursor in a newly added step.
  return (
    <ol className="plan-steps">
      {steps.map(({ key, id, title, status }, index) => (
        <li key={key}>
          <span className="aside">{status === 'completed' ? <CheckIcon className="icon good" /> : index + 1}</span>
          <input
            className="input"
            aria-label={`第 ${index + 1} 步`}
            placeholder={`第 ${index + 1} 步：写清可核验结果`}
            maxLength={MAX_TITLE_CHARACTERS}
            autoFocus={id === undefined}
            value={title}
            onChange={({ target }) => onChange(withChangedStep(steps, key, { title: target.value }))}
          />
          <Select
            aria-label={`第 ${index + 1} 步的状态`}
            options={stepStatusLabels}
            value={status}
            onChange={(chosen) => onChange(withChangedStep(steps, key, { status: chosen }))}
          />
          <IconButton label="删除步骤" onClick={() => onChange(steps.filter((step) => step.key !== key))}>
            <TrashIcon />
          </IconButton>
        </li>
      ))}
    </ol>
  );
}
