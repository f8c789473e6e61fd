// How the live progress of a search looks on its activity row.

import type { ActivitySearchProgress, RetrievalPhase, RetrievalProgress } from '../../../contracts/retrieval.ts';

export type SearchMode = ActivitySearchProgress['mode'];

const READING_PAGE = '正在读取来源原页';

/**
 * Each entry needs `other`, which covers the phases it doesn't name. `batch` isn't a search mode
 * but a variant of `literature`.
 */
const PROGRESS_LABELS: Record<SearchMode | 'batch', Partial<Record<RetrievalPhase, string>> & { other: string }> = {
  batch: { completed: '正在整理批量文献证据', other: '正在并行检索并核验文献' },
  literature: { searching: '正在检索专业数据库', verifying: '正在回查期刊官网', other: '正在整理文献证据' },
  web: { searching: '正在检索实时网页', reading: READING_PAGE, other: '正在整理实时证据' },
  terminology: { searching: '正在查询权威术语库', reading: '正在读取术语详情', other: '正在整理术语证据' },
  page: { reading: READING_PAGE, other: '正在整理检索证据' },
};

/**
 * A batch of literature searches in the phase `searching` finds no label of its own and gets that
 * of `other`. In the other modes `batch` has no effect.
 */
export function retrievalProgressLabel(progress: RetrievalProgress, mode: SearchMode): string {
  const labels = PROGRESS_LABELS[mode === 'literature' && progress.batch ? 'batch' : mode];
  return labels[progress.phase] ?? labels.other;
}

/** A copy that shares nothing with the report, which its engine may go on changing. */
export function activitySearchProgress(progress: RetrievalProgress, mode: SearchMode): ActivitySearchProgress {
  // `message` is taken out so that it doesn't reach the activity row; `sources` is taken out to
  // rename its fields below.
  const { message: _message, sources, ...figures } = structuredClone(progress);
  return {
    mode,
    ...figures,
    sources: sources.map(({ source, queryUrl, ...state }) => ({ id: source, ...state, url: queryUrl })),
  };
}

/**
 * Reading one page is shown as a search with a single source that is already found, so it fits the
 * same row as real searches.
 */
export function pageProgress(url: string): ActivitySearchProgress {
  return {
    mode: 'page',
    query: url,
    phase: 'reading',
    completedSources: 0,
    totalSources: 1,
    discovered: 1,
    verificationCompleted: 0,
    verificationTotal: 1,
    publisherVerified: 0,
    currentLabel: READING_PAGE,
    currentUrl: url,
    sources: [{ id: 'source-page', label: URL.parse(url)?.hostname || '来源原页', status: 'running', url }],
  };
}

/**
 * The source counts as completed even on failure, so the row reaches its end; only the verified
 * figures stay at 0. The given progress isn't changed.
 */
export function completedPageProgress(progress: ActivitySearchProgress, failed: boolean): ActivitySearchProgress {
  const count = failed ? 0 : 1;
  return {
    ...progress,
    phase: 'completed',
    completedSources: 1,
    verificationCompleted: count,
    publisherVerified: count,
    sources: progress.sources.map((source) => ({ ...source, status: failed ? 'failed' : 'completed', count })),
  };
}
