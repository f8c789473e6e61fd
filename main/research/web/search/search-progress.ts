/*
 * Keeps the running state of one search and sends a full snapshot to the listener after each step.
 * The search calls it in order: start, then a start and an end for each provider, then the page
 * reads if there are any, then completion. Providers and pages run in parallel, so their calls may
 * interleave, and the counters are raised only when one ends.
 */
import { encodeQuery } from '../../../../contracts/research-sources.ts';
import type { RetrievalPhase, RetrievalProgress, RetrievalSourceProgress } from '../../../../contracts/retrieval.ts';
import type { WebSearchSourceStatus } from '../records.ts';
import type { SearchProvider } from './providers.ts';

/** The counters of one search, and the sentences in which it reports them. */
export class SearchProgress {
  private phase: RetrievalPhase = 'searching';
  private readonly sources: RetrievalSourceProgress[];
  private completedSources = 0;
  private discovered = 0;
  private pages = { total: 0, done: 0, ok: 0 };

  constructor(
    private readonly query: string,
    providers: SearchProvider[],
    private readonly onProgress?: (progress: RetrievalProgress) => void,
  ) {
    const encodedQuery = encodeQuery(query);
    this.sources = providers.map((provider) => ({
      source: provider.id,
      label: provider.label,
      status: 'waiting',
      queryUrl: provider.resultPage(encodedQuery),
    }));
  }

  searchStarted(): void {
    this.report(`正在并行查询 ${this.sources.map(({ label }) => label).join('、')}。`);
  }

  providerStarted({ id, label }: SearchProvider): void {
    // The lookup gives undefined for an id that is not among the sources, hence the optional
    // access.
    const currentUrl = this.updateSource(id, { status: 'running' })?.queryUrl;
    this.report(`已完成 ${this.sourceCount} 个网页发现源；${label} 正在返回结果。`, {
      currentLabel: `正在查询 ${label}`,
      currentUrl,
    });
  }

  /**
   * The remaining figures, including an error if there is one, are copied onto the source entry. A
   * failed provider counts as completed too, so the count reaches the total even when some fail.
   */
  providerEnded({ label }: SearchProvider, { provider, ok, ...figures }: WebSearchSourceStatus): void {
    this.updateSource(provider, { status: ok ? 'completed' : 'failed', ...figures });
    this.completedSources += 1;
    this.discovered += figures.count;
    this.report(
      ok
        ? `${label} 返回 ${figures.count} 条；已完成 ${this.sourceCount} 个网页发现源。`
        : `${label} 未成功：${figures.error}；其他来源继续。`,
    );
  }

  /**
   * Replaces the sum of raw provider counts with the number of ranked records, so the figure can
   * fall, for example from 42 to 8.
   */
  readingStarted(recordCount: number, pageCount: number): void {
    this.phase = 'reading';
    this.discovered = recordCount;
    this.pages.total = pageCount;
    this.report(`已去重 ${recordCount} 条网页结果；正在读取前 ${pageCount} 个来源原页。`);
  }

  pageStarted(domain: string, currentUrl: string): void {
    const { done, total } = this.pages;
    this.report(`正在读取来源原页 ${done + 1}/${total}：${domain}`, { currentLabel: `正在读取 ${domain}`, currentUrl });
  }

  pageRead(domain: string, currentUrl: string): void {
    this.pages.done += 1;
    this.pages.ok += 1;
    const { done, total, ok } = this.pages;
    this.report(`来源原页已读取 ${done}/${total}；成功 ${ok} 个。`, { currentLabel: `已读取 ${domain}`, currentUrl });
  }

  /**
   * Raises done but not ok, so the gap between the two is the number of failed pages.
   */
  pageFailed(domain: string, currentUrl: string): void {
    this.pages.done += 1;
    const { done, total } = this.pages;
    this.report(`${domain} 原页未成功读取；已完成 ${done}/${total}，其他来源继续。`, {
      currentLabel: `原页未读取 ${domain}`,
      currentUrl,
    });
  }

  /**
   * Also follows directly on the provider phase when no pages were wanted; the page counters are
   * then still 0.
   */
  searchCompleted(recordCount: number): void {
    this.phase = 'completed';
    this.discovered = recordCount;
    // A source that answered with zero records still counts as responding; only failed ones are
    // left out.
    const responding = this.sources.filter(({ status }) => status === 'completed').length;
    this.report(
      recordCount > 0
        ? `实时网页检索返回 ${recordCount} 条；已读取 ${this.pages.ok} 个来源原页。`
        : `当前检索式尚未取得网页结果；${responding}/${this.sources.length} 个发现源已响应，需要更换或放宽检索式。`,
    );
  }

  private get sourceCount(): string {
    return `${this.completedSources}/${this.sources.length}`;
  }

  /**
   * Changes the stored entry in place, which is why report hands out copies.
   */
  private updateSource(id: string, change: Partial<RetrievalSourceProgress>): RetrievalSourceProgress | undefined {
    const entry = this.sources.find(({ source }) => source === id);
    return entry && Object.assign(entry, change);
  }

  /**
   * Each source is copied, so a snapshot already delivered does not change with later updates.
   * Without a listener the optional call skips building the snapshot altogether.
   */
  private report(message: string, current?: Pick<RetrievalProgress, 'currentLabel' | 'currentUrl'>): void {
    this.onProgress?.({
      phase: this.phase,
      query: this.query,
      completedSources: this.completedSources,
      totalSources: this.sources.length,
      sources: this.sources.map((source) => ({ ...source })),
      discovered: this.discovered,
      verificationCompleted: this.pages.done,
      verificationTotal: this.pages.total,
      publisherVerified: this.pages.ok,
      ...current,
      message,
    });
  }
}
