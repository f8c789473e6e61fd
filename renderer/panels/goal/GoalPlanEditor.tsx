/*
 * Shows the goal editor as two tabs, the plan form and the project instructions. The plan form is
 * merely hidden while the other tab is open, so its unsaved draft survives the switch; the
 * instructions tab is mounted only while chosen. Instructions are requested when their tab is
 * first picked, and their record lives here so that it outlasts that tab. The close button, the
 * footer, the form and Escape share one `close`.
 */
import './goal.css';

import { XIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import { IconButton, TextButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { selectListedTask } from '../../shell/state/selectors.ts';
import { Tabs, useEscape } from '../pieces/pieces.ts';
import { GoalPlanForm } from './GoalPlanForm.tsx';
import { ProjectInstructionsTab } from './ProjectInstructionsTab.tsx';
import { useProjectInstructions } from './use-project-instructions.ts';

type EditorTab = 'plan' | 'instructions';

/** Stands in the conversation's place. The shell mounts it anew for each task. */
export function GoalPlanEditor() {
  const shell = useShell();
  const task = useShellState(selectListedTask);
  const isCovered = useShellState((state) => state.settingsSection !== undefined || state.accountOpen);
  const close = () => shell.closePage('goal');
  // Settings and the account page count as covering the editor; Escape is then left to them
  // instead of closing the page underneath.
  useEscape(close, !isCovered);
  const [tab, setTab] = useState<EditorTab>('plan');
  const instructions = useProjectInstructions(task.id, shell.showToast);
  const showTab = (chosen: EditorTab) => {
    setTab(chosen);
    // Repeating this on a later visit costs nothing, since `load` returns at once when a record is
    // there.
    if (chosen === 'instructions') instructions.load();
  };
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
      <Tabs
        label="目标与指令"
        tabs={[
          { id: 'plan', label: '目标与计划' },
          { id: 'instructions', label: '项目指令', count: instructions.record?.sources.length },
        ]}
        value={tab}
        onChange={showTab}
      />
      <div hidden={tab !== 'plan'}>
        <GoalPlanForm task={task} onClose={close} />
      </div>
      {tab === 'instructions' && (
        <>
          <ProjectInstructionsTab record={instructions.record} loading={instructions.loading} />
          <footer className="goal-actions">
            <TextButton onClick={close}>关闭</TextButton>
          </footer>
        </>
      )}
    </section>
  );
}
