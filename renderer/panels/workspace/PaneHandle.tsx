/*
 * Draws the separator with which a pane is resized or closed by drag, key or double-click. A
 * `PaneEdge` supplies the limits and thresholds, so one component serves both width and height.
 * During a drag the size is written straight to the parent element's style, and the owner hears of
 * it through `onResize` or `onClose` when the drag ends.
 */
import type { KeyboardEvent, PointerEvent } from 'react';
import { clamp } from '../../../contracts/values.ts';
import { classNames, type Point, startPointerDrag } from '../../kit/kit.ts';
import type { PaneEdge } from './pane-edges.ts';

interface PaneHandleProps {
  edge: PaneEdge;
  size: number;
  onResize: (size: number) => void;
  onClose: () => void;
}

/** The left or top edge of its parent element. */
export function PaneHandle({ edge, size, onResize, onClose }: PaneHandleProps) {
  const isLevel = edge.dimension === 'height';
  // For keys and double-clicks; a drag ends through `edge.kept` instead. `max` is called anew each
  // time because the limit may change between uses.
  const resize = (wanted: number) => onResize(clamp(wanted, edge.min, edge.max()));

  const startDrag = (press: PointerEvent<HTMLElement>) => {
    // The size goes on the pane itself: a variable on the shell would restyle every element of the window each frame.
    const paneStyle = press.currentTarget.parentElement?.style;
    // Moving left or up gives a negative offset and enlarges the pane: a size of 400 with `left`
    // at -30 proposes 430.
    const proposal = ({ left, top }: Point) => size - (isLevel ? top : left);
    startPointerDrag(press, {
      bodyClass: edge.draggingClass,
      onFrame(offset) {
        // The raw proposal is tested, not the shown size, because `shown` may hold the pane back
        // near its limits.
        document.body.classList.toggle(edge.armedClass, proposal(offset) <= edge.collapseAt);
        paneStyle?.setProperty(edge.dimension, `${edge.shown(proposal(offset))}px`);
      },
      onEnd(offset) {
        document.body.classList.remove(edge.armedClass);
        // An inline size left behind would outrank the stylesheet after the drag.
        paneStyle?.removeProperty(edge.dimension);
        // A press without movement is no resize, so the two presses of a double-click change
        // nothing by themselves.
        if (proposal(offset) === size) return;
        if (proposal(offset) <= edge.collapseAt) onClose();
        else onResize(edge.kept(proposal(offset)));
      },
    });
  };

  const handleKey = (event: KeyboardEvent) => {
    const step = edge.keySteps[event.key];
    // Other keys pass through untouched, so Tab still moves the focus.
    if (!step && event.key !== 'Escape') return;
    event.preventDefault();
    if (step) resize(size + step);
    else onClose();
  };

  return (
    <div
      className={classNames('handle', isLevel && 'level')}
      role="separator"
      tabIndex={0}
      title={edge.tooltip}
      aria-label={edge.label}
      aria-orientation={isLevel ? 'horizontal' : 'vertical'}
      aria-valuemin={edge.min}
      aria-valuemax={edge.max()}
      aria-valuenow={Math.round(size)}
      onPointerDown={startDrag}
      onKeyDown={handleKey}
      onDoubleClick={() => resize(edge.restoredSize)}
    />
  );
}
