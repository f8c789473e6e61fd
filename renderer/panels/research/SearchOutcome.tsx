/*
 * Reports below the search form how complete an answer is, how each source did and how many
 * records reached each level of verification. Everything is derived from the response passed in,
 * so the panel changes when a new answer replaces the old one.
 */
import { ArrowUpRightIcon } from '@phosphor-icons/react';
import type {
  ResearchCompleteness,
  ResearchSearchResponse,
  ResearchSourceStatus,
} from '../../../contracts/research.ts';
import { classNames, openInAppBrowser } from '../../kit/kit.ts';
import { Notice } from '../pieces/pieces.ts';
import { shortSourceLabel } from './sources.ts';

function Completeness({ status, returned, reasons, available }: ResearchCompleteness) {
  // Any status other than complete gets the cautious wording and the listed reasons. The number of
  // hits is tested against undefined, so a reported 0 is still shown.
  const isComplete = status === 'complete';
  return (
    <Notice tone={isComplete ? 'good' : 'caution'}>
      <b>{isComplete ? `完整读取 ${returned} 条` : `本轮检出 ${returned} 条，不代表全部`}</b>
      <small>{isComplete ? '选定来源已读取完毕且未发现字段冲突。' : reasons.join('；')}</small>
      {available !== undefined && <small>来源命中 {available}</small>}
    </Notice>
  );
}

/**
 * A count of 12 out of 340 in 85 ms reads "12/340 条 · 85 ms"; without a total it reads "12 条 · 85
 * ms". A failed source counts as a danger when it was configured, and as a caution when it still
 * needs configuring.
 */
function outcomeOf({ ok, configured, count, totalAvailable, durationMs }: ResearchSourceStatus) {
  if (!ok) return configured ? { tone: 'danger', text: '不可用' } : { tone: 'caution', text: '待配置' };
  return {
    tone: 'good',
    text: `${count}${totalAvailable === undefined ? '' : `/${totalAvailable}`} 条 · ${durationMs} ms`,
  };
}

function SourceStatus({ status }: { status: ResearchSourceStatus }) {
  // The error, the warning and the click hint share one tooltip, a line each, with absent ones
  // left out. Without a queryUrl the button is disabled and drops its arrow, but the outcome stays
  // readable.
  const { source, ok, error, warning, queryUrl } = status;
  const { tone, text } = outcomeOf(status);
  return (
    <button
      type="button"
      className="button quiet small"
      title={[error, warning, queryUrl && '点击打开本次检索入口'].filter(Boolean).join('\n')}
      disabled={!queryUrl}
      onClick={() => queryUrl && openInAppBrowser(queryUrl)}
    >
      <i className={classNames('dot', tone, !ok && 'hollow')} />
      <span>
        <b>{shortSourceLabel(source)}</b> {text}
      </span>
      {queryUrl && <ArrowUpRightIcon />}
    </button>
  );
}

/** How far a search reached, and how each source fared. */
export function SearchOutcome({
  response: { completeness, sources, verification },
}: {
  response: ResearchSearchResponse;
}) {
  return (
    <section className="research-outcome" aria-label="检索状态">
      <Completeness {...completeness} />
      <div className="research-toggles">
        {sources.map((status) => (
          <SourceStatus key={status.source} status={status} />
        ))}
        <span className="aside" title="正式引用优先使用期刊官网核验或真正独立的多库交叉核验记录。">
          {`官网 ${verification.publisherVerified} · 多库 ${verification.databaseCrossChecked} · 权威题录 ${verification.databaseVerified} · 候选 ${verification.candidates}`}
        </span>
      </div>
    </section>
  );
}
