/*
 * Shows one stored automation with its actions, instructions, schedule facts and recent runs. The
 * record comes in as a prop, and the actions go through the center, whose busy value controls the
 * buttons and spinners. Only the delete confirmation is local state. What the reader sees as the
 * current state is the computed standing, while pausing and resuming follow the stored status.
 */
import { PauseIcon, PencilSimpleIcon, PlayIcon, TrashIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import { type AutomationRecord, type AutomationRun, isUnreadRun } from '../../../contracts/automations.ts';
import { describeAutomationSchedule } from '../../../contracts/schedule.ts';
import { distinct } from '../../../contracts/values.ts';
import { classNames, formatRelativeTime, Spinner, scheduleSummaryLabel, TextButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { plainExcerpt } from '../../task/conversation/plain-excerpt.ts';
import { ConfirmDialog, Facts, SettingGroup } from '../pieces/pieces.ts';
import { automationStanding, automationStandings, environmentWords, runStatuses } from './automation-labels.ts';
import type { Center } from './use-automation-center.ts';

/**
 * Limits the rendered rows only; the number beside the heading still counts all the record's runs,
 * so 55 runs show 55 above 40 rows.
 */
const MAX_SHOWN_RUNS = 40;
const MAX_SUMMARY_LENGTH = 400;

interface OverviewProps {
  record: AutomationRecord;
  center: Center;
}

/**
 * Without a zone the time is shown in the system's own zone. Past runs use that, while the next
 * run is given in the schedule's zone to match the time the user entered.
 */
const localTime = (time: string, timeZone?: string) => new Date(time).toLocaleString('zh-CN', { timeZone });

function factsOf({ nextRunAt, lastRunAt, schedule, destination, projects }: AutomationRecord) {
  // Several projects in the same environment name it once: two local projects and one in another
  // environment give two words joined by a plus sign.
  const environments = distinct(projects.map(({ environment }) => environmentWords[environment])).join(' + ');
  return [
    { label: '运行计划', value: describeAutomationSchedule(schedule) },
    { label: '下次运行', value: nextRunAt ? localTime(nextRunAt, schedule.timezone) : '暂无' },
    { label: '运行环境', value: destination === 'existing-task' ? '现有任务上下文' : environments },
    { label: '最近运行', value: lastRunAt ? formatRelativeTime(lastRunAt) : '尚未运行' },
  ];
}

/**
 * A run without a project name is labelled by the automation's present destination, which is why
 * continuesTask is passed down.
 */
function RunItem({ run, continuesTask }: { run: AutomationRun; continuesTask: boolean }) {
  const shell = useShell();
  const { word, Sign, tone } = runStatuses[run.status];
  const { taskId } = run;
  // The read mark names the automation rather than this single run, and it is sent before the task
  // is revealed, without waiting for the reveal to succeed.
  const openResult = (resultTaskId: string) => {
    shell.markRunsRead({ automationId: run.automationId });
    void shell.revealTask(resultTaskId, shell.openTask);
  };
  // An error takes the place of the summary and is shown in full; only a summary is shortened.
  // With neither, the paragraph is left out if the excerpt is empty.
  const outcome = run.error ?? plainExcerpt(run.summary ?? '', MAX_SUMMARY_LENGTH);
  return (
    <li>
      {run.status === 'running' ? <Spinner /> : <Sign className={classNames('icon', tone)} />}
      <div>
        <p>
          {run.projectName ?? (continuesTask ? '现有任务' : '项目运行')}
          {run.manual && ' · 手动'}
          {isUnreadRun(run) && <span className="dot" role="img" title="未读" />}
        </p>
        <p className="hint">
          {localTime(run.triggeredAt)} · {word}
        </p>
        {outcome && <p className={classNames('automation-outcome', run.status === 'failed' && 'danger')}>{outcome}</p>}
      </div>
      {taskId && (
        <TextButton className="small" onClick={() => openResult(taskId)}>
          打开任务
        </TextButton>
      )}
    </li>
  );
}

export function AutomationOverview({ record, center }: OverviewProps) {
  // The detail pane keys this component by record id, so choosing another automation also closes
  // an open confirmation.
  const [confirmsDelete, setConfirmsDelete] = useState(false);
  const { status, runs } = record;
  const standing = useShellState((state) => automationStanding(state, record));
  const { word, Sign, tone } = automationStandings[standing];
  // A next run is shown only while the standing is active. For a paused automation the facts say
  // there is none, whatever time the record still holds; the value is placed after the record's
  // spread so that it overrides that time.
  const nextRunAt = standing === 'active' ? record.nextRunAt : undefined;
  const continuesTask = record.destination === 'existing-task';
  // Counts only the projects that are switched on, so three projects with one off read as 2.
  const target = continuesTask ? '回到现有任务' : `${record.projects.filter(({ enabled }) => enabled).length} 个项目`;
  // One action in progress disables all three buttons, so a run can't be started here while a
  // delete is pending. The spinner checks the exact value to appear only on its own action.
  const isBusy = center.busy !== undefined;

  return (
    <div className="automation-detail">
      <div className="automation-content">
        <header>
          <div>
            <h2>{record.name}</h2>
            <p className="hint">
              <span className={classNames('sign', tone)}>
                <Sign />
                {word}
              </span>
              {scheduleSummaryLabel(record.schedule)} · {target}
            </p>
          </div>
          <TextButton onClick={() => center.openEditor(record)}>
            <PencilSimpleIcon />
            编辑
          </TextButton>
        </header>
        <div className="automation-actions">
          <TextButton className="primary" disabled={isBusy} onClick={() => void center.runNow(record)}>
            {center.busy === 'run' ? <Spinner /> : <PlayIcon />}
            立即运行
          </TextButton>
          <TextButton disabled={isBusy || status === 'completed'} onClick={() => void center.togglePaused(record)}>
            {status === 'active' ? <PauseIcon /> : <PlayIcon />}
            {status === 'active' ? '暂停' : '恢复'}
          </TextButton>
          <TextButton className="danger quiet" disabled={isBusy} onClick={() => setConfirmsDelete(true)}>
            <TrashIcon />
            删除
          </TextButton>
          <span className="aside">{record.permission === 'workspace-write' ? '项目内受控写入' : '只读'}</span>
        </div>
        <SettingGroup
          title="运行指令"
          action={<span className="aside">{record.notify ? '通知已开启' : '静默运行'}</span>}
        >
          <p className="automation-prompt">{record.prompt}</p>
          <Facts rows={factsOf({ ...record, nextRunAt })} />
        </SettingGroup>
        <SettingGroup
          title="最近运行"
          hint="完成结果保存在任务列表中，也可从这里直接打开。"
          action={<span className="aside">{runs.length}</span>}
        >
          {runs.length > 0 ? (
            <ul className="automation-runs">
              {runs.slice(0, MAX_SHOWN_RUNS).map((run) => (
                <RunItem key={run.id} run={run} continuesTask={continuesTask} />
              ))}
            </ul>
          ) : (
            <p className="hint">还没有运行记录</p>
          )}
        </SettingGroup>
      </div>
      {confirmsDelete && (
        <ConfirmDialog
          title={`删除“${record.name}”？`}
          action="确认删除"
          busy={center.busy === 'delete'}
          onConfirm={() => void center.remove(record)}
          onClose={() => setConfirmsDelete(false)}
        >
          计划定义将永久删除，已生成的结果任务会保留。
        </ConfirmDialog>
      )}
    </div>
  );
}
