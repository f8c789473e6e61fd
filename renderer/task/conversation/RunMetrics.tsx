import type { RunStatistics } from '../../../contracts/task.ts';
import { formatDuration } from '../../kit/kit.ts';

/** `isBrief` is the form for a sub-task: the bare figures, without the time to the first token. */
export function RunMetrics({ run, isBrief = false }: { run: RunStatistics; isBrief?: boolean }) {
  const duration = `${(run.durationMs / 1000).toFixed(1)} s`;
  const tokens = `${run.outputTokens} tokens`;
  return (
    <p className="metrics" role="group" aria-label="本次运行性能">
      <span>{`${run.providerName} · ${run.model}`}</span>
      {!isBrief && run.firstTokenMs !== undefined && <span>{`首字 ${formatDuration(run.firstTokenMs)}`}</span>}
      <span>{isBrief ? duration : `总耗时 ${duration}`}</span>
      {run.outputTokens !== undefined && <span>{isBrief ? tokens : `输出 ${tokens}`}</span>}
    </p>
  );
}
