/*
 * Lists the current state of a task in a read-only composer panel, from its status and model to
 * its workspace and last run. The rows are built afresh on each render from the task, the scope
 * and the context metrics, with placeholder words where a value is not there yet.
 */
import type { ContextMetrics } from '../../../contracts/run.ts';
import type { RunStatistics } from '../../../contracts/task.ts';
import { baseName, formatDuration, formatTokenCount } from '../../kit/kit.ts';
import { ComposerPanel } from './ComposerPanel.tsx';
import type { ComposerScope } from './composer-scope.ts';
import { visiblePending } from './follow-up-order.ts';
import { autonomyLabels, effortLabels, speedLabels, verbosityLabels } from './preferences.ts';
import { environmentName } from './use-task-environment.ts';

export function StatusCard({ scope, metrics }: { scope: ComposerScope; metrics: ContextMetrics | undefined }) {
  const { task, activeProvider } = scope;
  const { reasoningEffort, verbosity, speedMode, autonomyMode } = task.agentPreferences;
  // An empty path on the task falls back to the one in the settings.
  const workspacePath = task.workspacePath || scope.settings.workspacePath;
  // The name doubles as the React key, so it has to be unique. The optional third item becomes the
  // tooltip, which lets the workspace row show a short name and still reveal the full path.
  const rows: [name: string, value: string | number, hoverText?: string][] = [
    ['任务', task.status],
    ['模式', task.interactionMode === 'plan' ? '计划 · 只读' : '执行'],
    ['模型', `${activeProvider?.name || '未选择'} · ${activeProvider?.model || '—'}`],
    ['推理', `${effortLabels[reasoningEffort]} · ${verbosityLabels[verbosity]} · ${speedLabels[speedMode]}`],
    ['自主权', autonomyLabels[autonomyMode]],
    ['上下文', metrics ? [metrics.estimatedTokens, metrics.budgetTokens].map(formatTokenCount).join(' / ') : '估算中'],
    ['环境', environmentName(task)],
    ['工作区', baseName(workspacePath), workspacePath],
    ['待发送', visiblePending(task).length],
    ['最近运行', task.lastRun ? runTimes(task.lastRun) : '暂无'],
  ];
  return (
    <ComposerPanel scope={scope} layer="status" label="任务运行状态" title="任务运行状态" closeLabel="关闭状态">
      <dl className="status-rows">
        {rows.map(([name, value, hoverText]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd className="clip" title={hoverText}>
              {value}
            </dd>
          </div>
        ))}
      </dl>
    </ComposerPanel>
  );
}

/**
 * Rounds to tenths of a second: 12340 ms becomes 123 tenths, shown as "12.3s", and 960 ms becomes
 * "1s". The first-token time is left out only when undefined, so 0 would still be shown.
 */
function runTimes({ durationMs, firstTokenMs }: RunStatistics): string {
  const duration = `${Math.round(durationMs / 100) / 10}s`;
  return firstTokenMs === undefined ? duration : `${duration} · 首字 ${formatDuration(firstTokenMs)}`;
}
