import { type KeyboardEvent, memo, useEffect, useLayoutEffect, useRef } from 'react';
import { COLS_RANGE, ROWS_RANGE, type TerminalSize } from '../../../contracts/terminal.ts';
import { clamp } from '../../../contracts/values.ts';
import type { TerminalView } from './terminal-view.ts';

const COLUMN_PX = 7.15;
const ROW_PX = 18.2;
const SIDE_MARGINS_PX = 28;
const END_MARGINS_PX = 22;
const FOLLOW_WITHIN_PX = 52;

/** A block out of view is not laid out; until it has been, its lines tell its height. */
const Block = memo(({ text }: { text: string }) => (
  <div style={{ containIntrinsicHeight: `auto ${text.split('\n').length}lh` }}>{text}</div>
));

function sizeOf({ clientWidth, clientHeight }: HTMLElement): TerminalSize {
  return {
    cols: clamp(Math.floor((clientWidth - SIDE_MARGINS_PX) / COLUMN_PX), ...COLS_RANGE),
    rows: clamp(Math.floor((clientHeight - END_MARGINS_PX) / ROW_PX), ...ROWS_RANGE),
  };
}

interface TerminalOutputProps {
  taskId: string;
  view?: TerminalView;
  loading: boolean;
  onKeyDown: (event: KeyboardEvent) => void;
}

export function TerminalOutput({ taskId, view, loading, onKeyDown }: TerminalOutputProps) {
  const area = useRef<HTMLDivElement>(null);
  const followsEnd = useRef(true);
  const { pid, sequence, blocks = [], truncated } = view ?? {};

  useLayoutEffect(() => {
    if (followsEnd.current && area.current) area.current.scrollTop = area.current.scrollHeight;
  }, [sequence]);

  // An observer reports at most once a frame, and once at its start, which gives each new shell its size.
  useEffect(() => {
    const element = area.current;
    if (!element) return undefined;
    const observer = new ResizeObserver(() => {
      if (element.clientWidth === 0) return;
      if (followsEnd.current) element.scrollTop = element.scrollHeight;
      // A size that doesn't arrive costs no more than lines that break elsewhere.
      window.quillfen?.resizeTerminal({ taskId, ...sizeOf(element) }).catch(() => {});
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [taskId, pid]);

  return (
    <div
      ref={area}
      className="terminal-output"
      role="region"
      aria-label="终端输出"
      tabIndex={0}
      onKeyDown={onKeyDown}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        followsEnd.current = scrollHeight - scrollTop - clientHeight < FOLLOW_WITHIN_PX;
      }}
    >
      {blocks.map(({ id, text }) => (
        <Block key={id} text={text} />
      ))}
      {blocks.length === 0 && (
        <p>{loading && !view ? '正在连接任务终端…' : '终端已就绪。输入命令后，输出会实时显示在这里。'}</p>
      )}
      {truncated && <p>[较早的终端输出已按本地显示上限折叠]</p>}
    </div>
  );
}
