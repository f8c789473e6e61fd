import { CursorIcon } from '@phosphor-icons/react';
import type { ControlledBrowserState, PageSize } from '../../../contracts/browser.ts';

function labelOf({ phase, detail, targetLabel }: ControlledBrowserState): string {
  if (phase === 'typing') return detail || '正在输入';
  return phase === 'pressing' ? '点击' : targetLabel || '正在定位';
}

/** Placed in shares of the page's viewport, which holds at every zoom. The label keeps to the side with room. */
export function AgentCursor({ step, viewport }: { step: ControlledBrowserState; viewport: PageSize }) {
  if (!step.cursor) return null;
  const [left, top] = [step.cursor.x / viewport.width, step.cursor.y / viewport.height];
  return (
    <div
      className="agent-cursor"
      data-phase={step.phase ?? 'moving'}
      data-side={left > 0.6 ? 'left' : 'right'}
      data-level={top > 0.85 ? 'above' : 'below'}
      style={{ left: `${left * 100}%`, top: `${top * 100}%` }}
    >
      <CursorIcon weight="fill" className="icon large" />
      <span className="clip">{labelOf(step)}</span>
    </div>
  );
}
