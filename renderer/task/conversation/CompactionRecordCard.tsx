/*
 * Draws one context compaction as a line that unfolds into its figures and summary text. The range
 * and the token counts are prepared once and used in both the line and the details. Whether the
 * card is open or current is decided by the parent, which also handles the toggle.
 */
import { ArrowsInLineVerticalIcon, CaretRightIcon } from '@phosphor-icons/react';
import { formatClockTime, LazyAssistantMarkdown } from '../../kit/kit.ts';
import { Figures } from '../Figures.tsx';
import type { TurnCompaction } from './turns.ts';

interface CompactionRecordCardProps extends TurnCompaction {
  isCurrent: boolean;
  isExpanded: boolean;
  onToggle: () => void;
}

/**
 * Decoration only: the marks are hidden from screen readers and their number does not depend on
 * the record.
 */
const RAIL_MARKS = 6;
/**
 * The fixed locale keeps the separators the same on every system: 12345 becomes '12,345'.
 */
const grouped = (tokens: number) => tokens.toLocaleString('en-US');

export function CompactionRecordCard({ record, span, isCurrent, isExpanded, onToggle }: CompactionRecordCardProps) {
  // The saving shown is never negative: 1000 tokens before and 1200 after give 0, not -200.
  const { sourceMessageCount, estimatedTokensBefore: before, estimatedTokensAfter: after } = record;
  // With a span, its times are joined by a dash; without one, the number of source messages stands
  // in for the range.
  const range = span?.map(formatClockTime).join('–') ?? `${sourceMessageCount} 条消息`;
  return (
    <div className="compaction">
      <button type="button" className="fold-line marked" aria-expanded={isExpanded} onClick={onToggle}>
        <ArrowsInLineVerticalIcon />
        <b>{record.trigger === 'automatic' ? '上下文已自动压缩' : '已建立上下文摘要'}</b>
        <small className="clip">
          {`${range} · ${sourceMessageCount} 条早期消息 · 节省约 ${grouped(Math.max(0, before - after))} tokens`}
        </small>
        <span className="compaction-rail" aria-hidden>
          {Array.from({ length: RAIL_MARKS }, (_, index) => (
            <i key={index} />
          ))}
        </span>
        <time dateTime={record.createdAt}>{formatClockTime(record.createdAt)}</time>
        <CaretRightIcon className="icon caret" />
      </button>
      {isExpanded && (
        <div className="fold-body">
          <Figures
            figures={{ 压缩范围: range, 压缩前: grouped(before), 压缩后: grouped(after), 摘要模型: record.model }}
          />
          <h4>压缩摘要</h4>
          <LazyAssistantMarkdown content={record.summary} compact />
          <p className="hint">
            {isCurrent ? '此摘要正用于后续模型上下文。' : '这条历史摘要已退出当前上下文。'}
            原始对话始终保存在本地，可从输入框“+”→“任务上下文”恢复。
          </p>
        </div>
      )}
    </div>
  );
}
