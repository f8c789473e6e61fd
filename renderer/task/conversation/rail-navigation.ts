// The geometry of the overview rail and the ways in which it moves the stream.

import { clamp } from '../../../contracts/values.ts';
import { motionAllowed } from '../../kit/kit.ts';
import { holdFollowing, resumeFollowingAtBottom, scrollRange } from './follow-latest.ts';

const MARKER_PITCH_PX = 10;
const VIEW_INSET_PX = 2;
const MIN_JUMP_MS = 260;
const EXTRA_JUMP_MS = 300;

/** The height of a turn's marker, from 0 to 1. Markers of a stack that is too tall lie outside that range. */
export function markerPosition(index: number, count: number, railHeight: number): number {
  const stackTop = (Math.max(1, railHeight - 2) - Math.max(0, count - 1) * MARKER_PITCH_PX) / 2;
  return (stackTop + MARKER_PITCH_PX * index + 1) / Math.max(1, railHeight);
}

/** The turn whose marker is nearest to a height on the rail; the first on a tie. */
export function nearestMarker(ratio: number, count: number, railHeight: number): number {
  const steps = ((ratio - markerPosition(0, count, railHeight)) * Math.max(1, railHeight)) / MARKER_PITCH_PX;
  return clamp(Math.ceil(steps - 0.5), 0, count - 1);
}

/**
 * The indexes of the turns in view; the turns stand edge to edge. Found by halving, since this is asked in every frame
 * of a run. Offsets, unlike rectangles, depend neither on the scroll position nor on the zoom.
 */
export function turnsInView(stream: HTMLElement): number[] {
  const turns = stream.children;
  const turnAt = (height: number) => {
    let [low, high] = [0, turns.length - 1];
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      const turn = turns[middle];
      if (turn instanceof HTMLElement && turn.offsetTop <= height) low = middle;
      else high = middle - 1;
    }
    return low;
  };
  if (turns.length === 0) return [];
  const first = turnAt(stream.scrollTop + VIEW_INSET_PX);
  const last = turnAt(stream.scrollTop + stream.clientHeight - VIEW_INSET_PX);
  return Array.from({ length: Math.max(1, last - first + 1) }, (_, step) => first + step);
}

export function scrubTo(stream: HTMLElement, ratio: number): void {
  holdFollowing(stream);
  stream.scrollTop = ratio * scrollRange(stream);
  resumeFollowingAtBottom(stream);
}

/** Answers the function that cancels the jump. The target is read on every frame, since turns above may still grow. */
export function jumpToTurn(stream: HTMLElement, index: number): () => void {
  holdFollowing(stream);
  const block = stream.querySelector<HTMLElement>(`:scope > [data-overview-index="${index}"]`);
  const target = () => clamp(block?.offsetTop ?? 0, 0, scrollRange(stream));
  const start = stream.scrollTop;
  const distance = Math.abs(target() - start);
  const share = Math.min(1, distance / Math.max(1, scrollRange(stream)));
  const durationMs = motionAllowed() && distance >= 1 ? MIN_JUMP_MS + share * EXTRA_JUMP_MS : 0;
  const startedAt = performance.now();
  let frame = 0;
  const step = (now: number) => {
    const elapsed = durationMs > 0 ? clamp((now - startedAt) / durationMs, 0, 1) : 1;
    stream.scrollTop = start + (target() - start) * (1 - (1 - elapsed) ** 5);
    if (elapsed < 1) frame = requestAnimationFrame(step);
    else resumeFollowingAtBottom(stream);
  };
  step(startedAt);
  return () => cancelAnimationFrame(frame);
}
