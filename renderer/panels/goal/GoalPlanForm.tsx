/*
 * Edits a task's goal and plan as one draft and stores both in a single update. Each field writes
 * through `edit`, and `controlInputOf` checks and trims the draft when the user saves. Saving and
 * clearing both run through `send` and `store`, so they share the busy flag, the update of the
 * shell's task and the closing of the form. While the task runs or a request is under way, the
 * fields and both actions are locked.
 */
import { PlusIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { Task, TaskControlInput } from '../../../contracts/task.ts';
import { isRunning, Spinner, TextButton, useRequests } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Notice, Select, SettingGroup, useLatestRequest } from '../pieces/pieces.ts';
import { GoalProgress } from './GoalProgress.tsx';
import {
  clearedControl,
  controlInputOf,
  demoTaskWithControl,
  draftOf,
  type GoalDraft,
  goalStatusLabels,
  MAX_PLAN_STEPS,
  withNewStep,
} from './goal-draft.ts';
import { PlanSteps } from './PlanSteps.tsx';

/**
 * The browser counts `maxLength` in UTF-16 units, so an emoji outside the basic plane uses up two
 * of these.
 */
const MAX_OBJECTIVE_CHARACTERS = 8_000;
const MAX_EXPLANATION_CHARACTERS = 2_000;

export function GoalPlanForm({ task, onClose }: { task: Task; onClose: () => void }) {
  const shell = useShell();
  const { isBusy, send } = useRequests(shell.showToast);
  const beginRequest = useLatestRequest();
  // Clearing takes two clicks: the first only sets this flag and changes the label, the second
  // sends `clearedControl` whatever the draft holds.
  const [isClearArmed, setClearArmed] = useState(false);
  // Until the first edit the form shows the task's own record, which a run may be changing.
  const [edited, setEdited] = useState<GoalDraft>();
  const draft = edited ?? draftOf(task);
  // The first edit copies the whole draft, not just the touched field. From then on the form no
  // longer follows the task, and saving sends the steps as they stood here.
  const edit = (change: Partial<GoalDraft>) => setEdited({ ...draft, ...change });
  const locked = isRunning(task) || isBusy;

  const store = async (control: TaskControlInput, notice: string) => {
    // The ticket is taken before the wait. Afterwards it decides only whether to close; the stored
    // task and the notice reach the shell in either case, since the update has happened.
    const isStillShown = beginRequest();
    // Without the desktop bridge the call yields undefined, and the line below works out the task
    // locally instead.
    const stored = await window.quillfen?.updateTaskControl({ taskId: task.id, ...control });
    shell.applyTaskUpdate(stored ?? demoTaskWithControl(task, control));
    shell.showToast(notice);
    if (isStillShown()) onClose();
  };
  // `controlInputOf` throws for a draft that can't be saved. The async wrapper turns that into a
  // rejected promise, so `send` receives it like a failed request; `clear` has nothing that throws
  // this way.
  const save = () => send('目标与计划保存失败', async () => store(controlInputOf(draft), '持久目标与计划已保存'));
  const clear = () => send('清除失败', () => store(clearedControl, '已清除持久目标与计划'));

  return (
    <>
      <fieldset className="goal-form" disabled={locked}>
        <Notice tone="caution">{isRunning(task) && '任务正在运行，当前可查看计划；停止或完成后可手动编辑。'}</Notice>
        <SettingGroup
          title="持久目标"
          hint="只有你明确设定的目标才会跨轮次保留"
          action={
            <Select
              aria-label="目标状态"
              options={goalStatusLabels}
              value={draft.status}
              disabled={!draft.objective.trim()}
              onChange={(status) => edit({ status })}
            />
          }
        >
          <textarea
            className="input"
            aria-label="持久目标"
            placeholder="例如：完成长期施肥试验的方案设计、数据核验、统计分析与开题报告，所有结论可追溯到真实数据和文献。"
            maxLength={MAX_OBJECTIVE_CHARACTERS}
            autoFocus
            value={draft.objective}
            onChange={({ target }) => edit({ objective: target.value })}
          />
          <GoalProgress status={draft.status} steps={draft.steps} unit=" 步" />
        </SettingGroup>
        <SettingGroup
          title="结构化计划"
          hint="同一时刻最多一个步骤处于进行中"
          action={
            <TextButton
              disabled={draft.steps.length >= MAX_PLAN_STEPS}
              onClick={() => edit({ steps: withNewStep(draft.steps) })}
            >
              <PlusIcon />
              添加步骤
            </TextButton>
          }
        >
          <textarea
            className="input explanation"
            aria-label="计划说明"
            placeholder="计划说明（可选）：当前阶段依据、范围或验收条件"
            maxLength={MAX_EXPLANATION_CHARACTERS}
            value={draft.explanation}
            onChange={({ target }) => edit({ explanation: target.value })}
          />
          <PlanSteps steps={draft.steps} onChange={(steps) => edit({ steps })} />
        </SettingGroup>
      </fieldset>
      <footer className="goal-actions">
        <TextButton
          className="large quiet danger"
          disabled={locked || (!task.goal && !task.plan)}
          onClick={isClearArmed ? clear : () => setClearArmed(true)}
        >
          {isClearArmed ? '再次点击确认清除' : '清除目标与计划'}
        </TextButton>
        <span className="spring" />
        <TextButton className="large" onClick={onClose}>
          取消
        </TextButton>
        <TextButton className="large primary" disabled={locked} onClick={save}>
          {isBusy && <Spinner />}
          保存
        </TextButton>
      </footer>
    </>
  );
}
