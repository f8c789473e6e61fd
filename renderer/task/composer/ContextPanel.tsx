/*
 * Shows how much of the model's context the task uses: a small meter in the action row, and a
 * panel with the figures and the actions on them. Both read the same TaskContext, whose metrics
 * may be absent while the estimate is being made, so both have a waiting state. The panel passes
 * the metrics on to its body only once they exist. Compacting, cancelling and restoring are
 * functions of the context, while the scope tells which of them is under way.
 */
import { GaugeIcon } from '@phosphor-icons/react';
import type { ContextMetrics } from '../../../contracts/run.ts';
import { clamp } from '../../../contracts/values.ts';
import { classNames, formatTokenCount, Spinner, TextButton } from '../../kit/kit.ts';
import { Figures } from '../Figures.tsx';
import { ComposerPanel } from './ComposerPanel.tsx';
import type { ComposerScope } from './composer-scope.ts';
import { type TaskContext, usedPercent } from './use-task-context.ts';

/**
 * Keeps a sliver visible in the small meter: a ratio of 0.004 gives 0.4 percent and is drawn as 3.
 * Without metrics the meter stays at 0.
 */
const MIN_METER_PERCENT = 3;

const statusTones: Record<ContextMetrics['status'], string | undefined> = {
  ok: undefined,
  warning: 'caution',
  critical: 'danger',
  overflow: 'danger',
};

interface ContextProps {
  scope: ComposerScope;
  context: TaskContext;
}

/**
 * The data-opens value must match the layer of ContextPanel. ComposerPanel then does not count a
 * press on this button as an outside press, which would close the panel just before the click
 * toggles it open again.
 */
export function ContextMeter({ scope, context: { metrics } }: ContextProps) {
  const tone = metrics && statusTones[metrics.status];
  return (
    <TextButton
      className={classNames('quiet context-meter', tone)}
      title="查看任务上下文用量"
      data-opens="context"
      ariaExpanded={scope.layer === 'context'}
      onClick={() => scope.toggleLayer('context')}
    >
      <GaugeIcon />
      <span className="fold-next">{metrics ? formatTokenCount(metrics.estimatedTokens) : '…'}</span>
      <progress
        className={classNames('fold-next', tone)}
        value={metrics ? clamp(metrics.ratio * 100, MIN_METER_PERCENT, 100) : 0}
        max={100}
      />
    </TextButton>
  );
}

export function ContextPanel({ scope, context }: ContextProps) {
  const { metrics } = context;
  return (
    <ComposerPanel
      scope={scope}
      layer="context"
      label="任务上下文管理"
      title="任务上下文"
      hint="本地估算 · 完整历史可恢复"
      figure={metrics ? `${usedPercent(metrics)}%` : '…'}
      closeLabel="关闭上下文管理"
    >
      {metrics ? (
        <ContextUse scope={scope} context={context} metrics={metrics} />
      ) : (
        <p className="sign">
          <Spinner />
          正在估算任务历史与项目指令…
        </p>
      )}
    </ComposerPanel>
  );
}

/**
 * The bar stops at 100, so a ratio of 1.2 looks full while the token counts beside it still show
 * the excess. The restore button exists only when the task holds a summary.
 */
function ContextUse({ scope, context, metrics }: ContextProps & { metrics: ContextMetrics }) {
  const { running, contextAction } = scope;
  const summary = scope.task.contextSummary;
  // The second button has two roles. During compaction it stays enabled, even if the task is
  // running, because it is then the way to cancel; otherwise a run, a restore or nothing to
  // compact disables it.
  const isCompacting = contextAction === 'compact';
  const isRestoring = contextAction === 'restore';
  return (
    <>
      <div className="context-gauge">
        <progress className={statusTones[metrics.status]} value={clamp(metrics.ratio * 100, 0, 100)} max={100} />
        <b>{formatTokenCount(metrics.estimatedTokens)}</b>
        <small>{`/ ${formatTokenCount(metrics.budgetTokens)} tokens`}</small>
      </div>
      <Figures
        figures={{
          有效消息: metrics.includedMessages,
          完整历史: `${metrics.totalMessages} 条 · ${formatTokenCount(metrics.fullHistoryTokens)}`,
          摘要检查点: metrics.hasSummary ? `${metrics.compactedMessages} 条已压缩` : '尚未建立',
        }}
      />
      {summary && (
        <p>
          可恢复摘要检查点
          <span className="hint">
            {`${new Date(summary.createdAt).toLocaleString('zh-CN', { hour12: false })} · ${summary.providerId} / ${summary.model}`}
          </span>
        </p>
      )}
      <footer>
        <span className="hint spring">
          {metrics.canCompact ? '压缩会调用当前模型，但不会删除原消息' : '保留最近轮次后，当前历史暂无可压缩区段'}
        </span>
        {summary && (
          <TextButton
            className="quiet"
            disabled={running || contextAction !== undefined}
            onClick={context.restoreFullContext}
          >
            {isRestoring && <Spinner />}
            恢复完整上下文
          </TextButton>
        )}
        <TextButton
          disabled={!isCompacting && (running || isRestoring || !metrics.canCompact)}
          onClick={isCompacting ? context.cancelCompaction : context.compactContext}
        >
          {isCompacting && <Spinner />}
          {isCompacting ? '停止压缩' : '建立摘要检查点'}
        </TextButton>
      </footer>
    </>
  );
}
