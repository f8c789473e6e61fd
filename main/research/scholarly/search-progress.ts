// What the user watches while one search runs. Every report is complete in itself.

import {
  doiLink,
  type ResearchRecord,
  type ResearchSearchResponse,
  type ResearchSourceStatus,
} from '../../../contracts/research.ts';
import { type ResearchSource, sourceLabel, sourceQueryUrl } from '../../../contracts/research-sources.ts';
import type { RetrievalProgress, RetrievalSourceProgress } from '../../../contracts/retrieval.ts';
import { withoutAbsent } from './record-text.ts';
import type { SearchPlan } from './search-plan.ts';

export type ProgressListener = (progress: RetrievalProgress) => void;

/**
 * Used for live and cached reports alike, so both show a finished source in the same way. Members
 * without a value, such as the error of a source that succeeded, are left out.
 */
function finishedEntry(status: ResearchSourceStatus): RetrievalSourceProgress {
  const { source, ok, count, durationMs, error, queryUrl, errorCategory, advice } = status;
  const entry = { count, durationMs, error, queryUrl, errorCategory, advice };
  return withoutAbsent({ source, label: sourceLabel(source), status: ok ? 'completed' : 'failed', ...entry });
}

function labelsOf(entries: RetrievalSourceProgress[]): string {
  return entries.map(({ label }) => label).join('、');
}

function answeredShare({ completeness }: ResearchSearchResponse): string {
  return `${completeness.sourcesSucceeded}/${completeness.sourcesAttempted}`;
}

/**
 * Nothing is still running, so each total equals its completed count. For the checks, the number
 * attempted stands in both places.
 */
export function cachedProgress(response: ResearchSearchResponse): RetrievalProgress {
  const { query, sources, completeness, verification, strategy } = response;
  return {
    phase: 'completed',
    query,
    completedSources: sources.length,
    totalSources: sources.length,
    discovered: completeness.discovered,
    verificationCompleted: verification.attempted,
    verificationTotal: verification.attempted,
    publisherVerified: verification.publisherVerified,
    message: `已从缓存恢复 ${completeness.returned} 条题录；${answeredShare(response)} 个来源可用。`,
    sources: sources.map(finishedEntry),
    strategy,
  };
}

/**
 * Gathers the state of one search and sends a full report after nearly every step. started has to
 * come first, as it enters all the sources; then each source starts and ends, merged sets the
 * number of checks, recordChecked counts them, and ended closes the run. Each method changes the
 * state before it reports, so its message includes the step just taken.
 */
export class SearchProgress {
  /**
   * A map keeps the order of first entry, so sources stay in the plan's order while their entries
   * are replaced.
   */
  private readonly entries = new Map<ResearchSource, RetrievalSourceProgress>();
  /**
   * Spread into each report as they are, so the names have to match those in RetrievalProgress.
   */
  private readonly figures = {
    completedSources: 0,
    discovered: 0,
    verificationCompleted: 0,
    verificationTotal: 0,
    publisherVerified: 0,
  };

  constructor(
    private readonly plan: SearchPlan,
    private readonly listener?: ProgressListener,
  ) {}

  started(): void {
    // Every source is entered before the first report, because the totals are read from the size
    // of the map.
    for (const source of this.plan.sources) this.setEntry(source, 'waiting');
    this.report({ phase: 'searching', message: `正在并行查询 ${labelsOf([...this.entries.values()])}。` });
  }

  sourceStarted(source: ResearchSource): void {
    const { label, queryUrl } = this.setEntry(source, 'running');
    this.report({
      phase: 'searching',
      currentLabel: `正在查询 ${label}`,
      currentUrl: queryUrl,
      message: `已完成 ${this.finishedShare} 个来源；${label} 正在返回题录。`,
    });
  }

  sourceEnded(status: ResearchSourceStatus): void {
    this.entries.set(status.source, finishedEntry(status));
    // Failed sources count too; this tells how many have ended, not how many succeeded.
    this.figures.completedSources++;
    // A plain sum that still holds duplicates: sources with 20 and 15 records show 35 until merged
    // puts in the number left after merging.
    this.figures.discovered += status.count;
    const label = sourceLabel(status.source);
    const running = labelsOf([...this.entries.values()].filter((entry) => entry.status === 'running'));
    // With no source running, the label is an empty string, and spreading that adds nothing. The
    // error text loses its leading source name, since the message already begins with it.
    this.report({
      phase: 'searching',
      ...(running && { currentLabel: `正在查询 ${running}` }),
      message: status.ok
        ? `${label} 返回 ${status.count} 条；已完成 ${this.finishedShare} 个来源。`
        : `${label} 未成功：${status.error?.replace(`${label}：`, '') || '未知错误'}；其他来源继续。`,
    });
  }

  merged(discovered: number, plannedChecks: number): void {
    this.figures.discovered = discovered;
    this.figures.verificationTotal = plannedChecks;
    // With no checks planned the figures are still set for the last report, but no verifying phase
    // is shown.
    if (!plannedChecks) return;
    this.report({
      phase: 'verifying',
      message: `已去重 ${discovered} 条；正在通过 DOI 回到期刊或出版社官网核验 ${plannedChecks} 条。`,
    });
  }

  /**
   * Called once for each checked record, passed or not. Without a publisher's address the link
   * falls back to the DOI.
   */
  recordChecked({ evidenceGrade, officialVerification: check, doi = '' }: ResearchRecord): void {
    const { figures } = this;
    const hasPassed = evidenceGrade === 'publisher-verified';
    figures.verificationCompleted++;
    if (hasPassed) figures.publisherVerified++;
    this.report({
      phase: 'verifying',
      currentLabel: hasPassed ? `已核验 ${check?.publisherDomain || '期刊官网'}` : `核验 ${doi}`,
      currentUrl: check?.publisherUrl ?? doiLink(doi),
      message: `期刊官网核验 ${figures.verificationCompleted}/${figures.verificationTotal}；已通过 ${figures.publisherVerified} 条。`,
    });
  }

  ended(response: ResearchSearchResponse): void {
    const { discovered, returned } = response.completeness;
    // The response has the final say over the running count.
    this.figures.publisherVerified = response.verification.publisherVerified;
    this.report({
      phase: 'completed',
      message: returned
        ? `已发现并去重 ${discovered} 条，本轮返回 ${returned} 条；${answeredShare(response)} 个来源可用。`
        : `当前检索式尚未取得题录；${answeredShare(response)} 个来源已响应，需要更换或放宽检索式。`,
    });
  }

  private get finishedShare(): string {
    // With 3 of 8 sources ended this reads "3/8".
    return `${this.figures.completedSources}/${this.entries.size}`;
  }

  /** Entries are replaced and never changed, so reports may share them. */
  private setEntry(source: ResearchSource, status: 'waiting' | 'running'): RetrievalSourceProgress {
    const entry = { source, label: sourceLabel(source), status, queryUrl: sourceQueryUrl(source, this.plan.query) };
    this.entries.set(source, entry);
    return entry;
  }

  private report(event: Pick<RetrievalProgress, 'phase' | 'message' | 'currentLabel' | 'currentUrl'>): void {
    const { query, strategy } = this.plan;
    const sources = [...this.entries.values()];
    // The figures are copied and the list of sources is new each time, so a listener may keep a
    // report without later steps changing it.
    this.listener?.({ ...event, query, ...this.figures, totalSources: sources.length, sources, strategy });
  }
}
