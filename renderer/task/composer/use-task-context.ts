import { useEffect, useRef, useState } from 'react';
import type { ContextMetrics } from '../../../contracts/run.ts';
import { failureText, useStableCallback } from '../../kit/kit.ts';
import type { ComposerScope, ContextAction } from './composer-scope.ts';
import { budgetInEffect } from './preferences.ts';

/** A run changes its task in bursts, and every estimate reads the whole history. */
const REMEASURE_PAUSE_MS = 200;

export type TaskContext = ReturnType<typeof useTaskContext>;

export function usedPercent({ ratio }: ContextMetrics): number {
  return Math.round(ratio * 100);
}

/** How much of its context budget the task uses, and the compaction that frees some. */
export function useTaskContext(scope: ComposerScope) {
  const { task, creating, requests, onTask, onToast } = scope;
  const [measured, setMeasured] = useState<{ taskId: string; metrics?: ContextMetrics }>();
  const measuredTaskId = useRef<string>(undefined);
  const inspect = useStableCallback(requests.inspectTaskContext);
  const shownTaskId = useStableCallback(() => task.id);

  const taskId = task.id;
  // Streamed text changes none of these, so it asks for no estimate.
  const revision = [
    task.updatedAt,
    task.messages.length,
    task.contextSummary?.id,
    budgetInEffect(task, scope.activeProvider),
  ].join();
  useEffect(() => {
    if (creating) return;
    let isCurrent = true;
    const measure = async () => {
      measuredTaskId.current = taskId;
      const metrics = await inspect(taskId).catch(() => undefined);
      if (isCurrent) setMeasured({ taskId, metrics });
    };
    const timer = setTimeout(() => void measure(), measuredTaskId.current === taskId ? REMEASURE_PAUSE_MS : 0);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [taskId, revision, creating, inspect]);

  const perform = (action: ContextAction, fallback: string, work: () => Promise<void>) => {
    if (scope.running || scope.contextAction) return;
    scope.setContextAction(action);
    void work()
      .catch((error: unknown) => onToast(failureText(error, fallback), 'failure'))
      .finally(() => scope.setContextAction(undefined));
  };

  const compactContext = () =>
    perform('compact', '上下文压缩失败', async () => {
      // The panel tells what is going on, and holds the button that stops it.
      scope.openLayer('context');
      const { task: compacted, metrics } = await requests.compactTaskContext(taskId);
      onTask(compacted);
      if (shownTaskId() === taskId) {
        setMeasured({ taskId, metrics });
        scope.openLayer('context');
      }
      onToast(`已压缩 ${metrics.compactedMessages} 条历史；完整记录仍可恢复`);
    });

  const cancelCompaction = () =>
    void requests.cancelContextCompaction(taskId).catch(() => {
      // The compaction itself reports how it ended.
    });

  const restoreFullContext = () =>
    perform('restore', '恢复完整上下文失败', async () => {
      onTask(await requests.restoreFullTaskContext(taskId));
      onToast('已恢复完整上下文；压缩摘要检查点已停用');
    });

  const metrics = measured?.taskId === taskId ? measured.metrics : undefined;
  return { metrics, compactContext, cancelCompaction, restoreFullContext };
}
