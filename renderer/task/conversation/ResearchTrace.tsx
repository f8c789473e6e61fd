/*
 * Draws the progress of one retrieval as a disclosure: batch totals, the current phase with its
 * bar, a button for each source, the issues found and the strategy behind the choice of sources.
 * The data flows one way, from `progress` down into small components that keep no state. The
 * wording and the step numbers come from the trace-wording helpers, so this code decides just what
 * appears and when. Links open through `openInAppBrowser`.
 */
import {
  ArrowUpRightIcon,
  CaretRightIcon,
  CheckIcon,
  HourglassMediumIcon,
  SkipForwardIcon,
  WarningIcon,
} from '@phosphor-icons/react';
import type { ReactElement } from 'react';
import type {
  ActivitySearchProgress,
  ActivitySearchSource,
  ResearchStrategy,
  ResearchStrategyItem,
  RetrievalBatchProgress,
  RetrievalSourceStatus,
} from '../../../contracts/retrieval.ts';
import { openInAppBrowser, Spinner } from '../../kit/kit.ts';
import { Figures } from '../Figures.tsx';
import {
  activeQueriesLine,
  finishedTraceSummary,
  phaseTitle,
  sourceIssues,
  sourceTooltip,
  traceStep,
} from './trace-wording.ts';

/**
 * The `Record` type makes the compiler demand a sign for each status. The elements are made once
 * when the module loads and shared by the buttons, which works because React elements are
 * immutable.
 */
const sourceSigns: Record<RetrievalSourceStatus, ReactElement> = {
  running: <Spinner className="running" />,
  failed: <WarningIcon className="icon danger" />,
  degraded: <WarningIcon className="icon caution" />,
  skipped: <SkipForwardIcon />,
  completed: <CheckIcon />,
  waiting: <HourglassMediumIcon />,
};

/**
 * `isLive` sets both the summary's wording and whether the trace is open. React touches `open`
 * again only when that value changes, so a reader's own folding survives progress updates, and the
 * trace folds itself when the run ends.
 */
export function ResearchTrace({ progress, isLive }: { progress: ActivitySearchProgress; isLive: boolean }) {
  const { batch, sources, strategy, currentUrl, currentLabel } = progress;
  const title = phaseTitle(progress);
  const step = traceStep(progress);
  return (
    <details className="disclosure trace" open={isLive}>
      <summary>
        {isLive ? '正在执行：查看检索词、网站与实时结果' : finishedTraceSummary(progress)}
        <CaretRightIcon className="icon caret" />
      </summary>
      <div className="trace-body">
        {batch && <BatchStatus batch={batch} />}
        <p className="trace-heading">
          <progress value={step.value} max={step.maximum} aria-label={`${title}：${step.text}`} />
          <b>{title}</b>
          <span>{step.text}</span>
          {currentUrl && (
            <button type="button" className="link clip" title={currentUrl} onClick={() => openInAppBrowser(currentUrl)}>
              {currentLabel || '当前页面'}
            </button>
          )}
        </p>
        {sources.length > 0 && (
          <div className="trace-sources" role="group" aria-label="实时检索来源">
            {sources.map((source) => (
              <SourceButton key={source.id} source={source} />
            ))}
          </div>
        )}
        {sourceIssues(sources).map((issue) => (
          <p key={issue.id} className="trace-line">
            <b>{issue.label}</b>
            <span className="caution">{issue.tag}</span>
            {issue.text}
          </p>
        ))}
        {strategy && <SourceStrategy strategy={strategy} />}
      </div>
    </details>
  );
}

/**
 * Time is shown in whole seconds and never below one: 400 ms rounds to 0 and is lifted to "1s",
 * while 12600 ms gives "13s". The line of active queries is shortened for display, with the full
 * list, one query to a line, in its tooltip.
 */
function BatchStatus({ batch }: { batch: RetrievalBatchProgress }) {
  return (
    <>
      <Figures
        label="批量检索总进度"
        figures={{
          检索组: `${batch.completedQueries}/${batch.totalQueries}`,
          唯一题录: batch.uniqueRecords,
          可交付题录: batch.formalRecords,
          已用时间: `${Math.max(1, Math.round(batch.elapsedMs / 1000))}s`,
        }}
      />
      {batch.activeQueries.length > 0 && (
        <p className="clip" title={batch.activeQueries.join('\n')}>
          {activeQueriesLine(batch.activeQueries)}
        </p>
      )}
    </>
  );
}

/**
 * A source without a `url` is still listed, but its button is disabled and has no arrow. A `count`
 * of 0 is printed as a result, whereas an undefined one prints nothing; failures appear only above
 * 0.
 */
function SourceButton({ source }: { source: ActivitySearchSource }) {
  const { url, count, failureCount = 0 } = source;
  return (
    <button
      type="button"
      className="button quiet small"
      data-status={source.status}
      title={sourceTooltip(source)}
      disabled={!url}
      onClick={() => url && openInAppBrowser(url)}
    >
      {sourceSigns[source.status]}
      <span className="clip">{source.label}</span>
      {count !== undefined && <small>{`${count} 条`}</small>}
      {failureCount > 0 && <small className="danger">{`失败 ${failureCount}`}</small>}
      {url && <ArrowUpRightIcon className="icon caret" />}
    </button>
  );
}

/**
 * The summary states both counts even when nothing is deferred; only the deferred section is left
 * out then.
 */
function SourceStrategy({ strategy: { profile, selected, deferred } }: { strategy: ResearchStrategy }) {
  return (
    <details className="disclosure">
      <summary>
        {`${profile} · 已选 ${selected.length} 个来源 · 暂缓 ${deferred.length} 个入口`}
        <CaretRightIcon className="icon caret" />
      </summary>
      <StrategyItems title="本轮选择" items={selected} />
      {deferred.length > 0 && <StrategyItems title="按需或授权后启用" items={deferred} />}
    </details>
  );
}

/**
 * Rows are keyed by `source`, which therefore has to be unique within one list.
 */
function StrategyItems({ title, items }: { title: string; items: readonly ResearchStrategyItem[] }) {
  return (
    <>
      <h4>{title}</h4>
      {items.map((item) => (
        <p key={item.source} className="trace-line">
          <b>{item.label}</b>
          {item.reason}
        </p>
      ))}
    </>
  );
}
