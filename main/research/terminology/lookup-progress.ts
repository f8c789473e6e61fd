/*
 * Turns the steps of one term lookup into reports for a listener, each with a single source in it.
 * The public methods choose the phase, label and message, and `report` fills in the rest. No
 * counts are kept between calls, so the caller passes the current ones. The engine calls
 * `restored` alone on a cache hit; otherwise `started` comes first and `ended` or `failed` last.
 */
import type { RetrievalProgress, RetrievalSourceProgress } from '../../../contracts/retrieval.ts';
import type { TerminologyResponse } from '../../../contracts/terminology.ts';

const LABEL = 'FAO AGROVOC';

type LookupEvent = Pick<RetrievalProgress, 'phase' | 'message' | 'currentLabel' | 'currentUrl'> & {
  /** Concepts found, and how many of them have been read. */
  found?: number;
  read?: number;
  entry?: Partial<RetrievalSourceProgress>;
};

/** What the user watches while a term is looked up. */
export class LookupProgress {
  constructor(
    private readonly query: string,
    private readonly queryUrl: string,
    private readonly listener?: (progress: RetrievalProgress) => void,
  ) {}

  restored(count: number): void {
    const message = `已从缓存恢复 ${count} 个权威术语概念。`;
    this.report({ phase: 'completed', currentLabel: `${LABEL}（缓存）`, message, found: count, read: count });
  }

  /**
   * The explicit undefined replaces the 0 that `report` would put into the source's count, so a
   * running search doesn't claim to have found nothing.
   */
  started(): void {
    this.report({
      phase: 'searching',
      currentLabel: `正在查询 ${LABEL}`,
      message: `正在 ${LABEL} 中查询“${this.query}”。`,
      entry: { status: 'running', count: undefined },
    });
  }

  foundCandidates(found: number): void {
    const message = `AGROVOC 返回 ${found} 个候选概念；正在读取定义和上下位关系。`;
    this.report({ phase: 'reading', currentLabel: '正在读取术语详情', message, found });
  }

  readConcept(currentLabel: string, currentUrl: string, read: number, found: number): void {
    const message = `已读取 ${read}/${found} 个 AGROVOC 概念详情。`;
    this.report({ phase: 'reading', currentLabel, currentUrl, message, found, read });
  }

  ended({ records: { length: count }, durationMs }: TerminologyResponse): void {
    const message = count
      ? `权威术语核对完成：取得 ${count} 个概念。`
      : '当前术语检索式尚未取得概念，需要更换中英文词或上位词。';
    this.report({ phase: 'completed', currentLabel: LABEL, message, found: count, read: count, entry: { durationMs } });
  }

  failed({ source: { error }, durationMs }: TerminologyResponse): void {
    this.report({
      phase: 'completed',
      currentLabel: `${LABEL} 未成功`,
      message: `${LABEL} 检索未成功：${error}`,
      entry: { status: 'failed', durationMs, error },
    });
  }

  /**
   * The order of the spreads matters: an event's own `currentUrl` replaces the search address, and
   * `entry` comes last so that it can replace the source's status and count. A failure gives no
   * counts and so reports 0 found and 0 read.
   */
  private report({ found = 0, read = 0, entry, ...event }: LookupEvent): void {
    const { query, queryUrl } = this;
    this.listener?.({
      currentUrl: queryUrl,
      ...event,
      query,
      completedSources: event.phase === 'searching' ? 0 : 1,
      totalSources: 1,
      discovered: found,
      verificationCompleted: read,
      verificationTotal: found,
      publisherVerified: read,
      sources: [{ source: 'agrovoc', label: LABEL, status: 'completed', count: found, queryUrl, ...entry }],
    });
  }
}
