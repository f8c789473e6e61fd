// The wording of a search's live progress.

import type {
  ActivitySearchProgress,
  ActivitySearchSource,
  RetrievalErrorCategory,
  RetrievalPhase,
} from '../../../contracts/retrieval.ts';

const MAX_SHOWN_ISSUES = 4;
const MAX_SHOWN_QUERIES = 2;

/**
 * Phases without an entry get their title from the fallback in phaseTitle, which depends on
 * whether a batch runs.
 */
const phaseTitles: Partial<Record<RetrievalPhase, string>> = {
  reading: '读取原页',
  verifying: '核验来源',
  completed: '检索完成',
};

const issueTags: Partial<Record<RetrievalErrorCategory, string>> = {
  access: '需要授权',
  'rate-limit': '已限流',
  timeout: '已超时',
};

export function phaseTitle({ phase, batch }: ActivitySearchProgress): string {
  return phaseTitles[phase] ?? (batch ? '并行检索' : '发现来源');
}

/**
 * The order of the cases matters: a batch is counted by its queries whatever the phase, even a
 * completed one.
 */
export function traceStep(progress: ActivitySearchProgress): { value: number; maximum: number; text: string } {
  const { batch, phase, verificationCompleted, verificationTotal, totalSources } = progress;
  const counting = (unit: string, done = 0, total = 0) => {
    // The maximum is at least 1, so a total of 0 gives an empty bar of 0 out of 1 while the text
    // still reads 0/0.
    const maximum = Math.max(1, total);
    // Only the bar is capped: 5 done of 3 gives value 3, but the text says 5/3.
    return { value: Math.min(done, maximum), maximum, text: `${unit} ${done}/${total}` };
  };
  if (batch) return counting('检索组', batch.completedQueries, batch.totalQueries);
  if (phase === 'reading') return counting('原页', verificationCompleted, verificationTotal);
  if (phase === 'verifying') return counting('官网', verificationCompleted, verificationTotal);
  if (phase !== 'completed') return counting('来源', progress.completedSources, totalSources);
  // A completed search shows a full bar even if some sources never finished.
  const maximum = Math.max(1, totalSources);
  return { value: maximum, maximum, text: `发现 ${progress.discovered} 条` };
}

export function finishedTraceSummary({ sources, discovered }: ActivitySearchProgress): string {
  const failed = sources.filter(({ status }) => status === 'failed').length;
  const heldBack = sources.filter(({ status }) => status === 'degraded' || status === 'skipped').length;
  // A count of 0 makes its entry falsy, so the filter drops it together with its separator.
  return [
    `${sources.length} 个来源`,
    `发现 ${discovered} 条`,
    failed && `${failed} 个失败`,
    heldBack && `${heldBack} 个降级/暂缓`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function activeQueriesLine(queries: readonly string[]): string {
  // The number is that of all queries, not of the hidden ones: five queries show two and then 5.
  const more = queries.length > MAX_SHOWN_QUERIES ? ` 等 ${queries.length} 组` : '';
  return `正在并行：${queries.slice(0, MAX_SHOWN_QUERIES).join('；')}${more}`;
}

export function sourceTooltip({ errorCategory, error, advice, url }: ActivitySearchSource): string {
  return [errorCategory && `类型：${errorCategory}`, error, advice, url].filter(Boolean).join('\n');
}

/**
 * Takes the first four troubled sources in their given order, without ranking failures above
 * skipped ones. A category without a tag falls back to a tag by status.
 */
export function sourceIssues(sources: readonly ActivitySearchSource[]) {
  return sources
    .filter(({ status }) => status === 'failed' || status === 'degraded' || status === 'skipped')
    .slice(0, MAX_SHOWN_ISSUES)
    .map(({ id, label, status, errorCategory, advice, error }) => ({
      id,
      label,
      tag: (errorCategory && issueTags[errorCategory]) ?? (status === 'skipped' ? '已熔断' : '已降级'),
      text: advice || error || '其他来源继续',
    }));
}
