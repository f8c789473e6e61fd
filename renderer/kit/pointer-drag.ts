import type { PointerEvent as ReactPointerEvent } from 'react';
import { type Point, pointerPosition } from './zoom.ts';

export interface PointerDrag {
  /** At most once a frame, with the way from the press in page pixels. Write styles here, never state. */
  onFrame: (offset: Point) => void;
  /** On release, on cancel and when the window loses the focus. */
  onEnd: (offset: Point) => void;
  /** Worn by the body while the drag lasts. */
  bodyClass?: string;
}

export function startPointerDrag(press: ReactPointerEvent, { onFrame, onEnd, bodyClass }: PointerDrag): void {
  if (press.button !== 0) return;
  press.preventDefault();
  press.currentTarget.setPointerCapture(press.pointerId);
  if (bodyClass) document.body.classList.add(bodyClass);

  const start = pointerPosition(press);
  const listeners = new AbortController();
  let offset: Point = { left: 0, top: 0 };
  let frame: number | undefined;

  const move = (event: PointerEvent) => {
    const { left, top } = pointerPosition(event);
    offset = { left: left - start.left, top: top - start.top };
    frame ??= requestAnimationFrame(() => {
      frame = undefined;
      onFrame(offset);
    });
  };
  const end = () => {
    listeners.abort();
    if (frame !== undefined) cancelAnimationFrame(frame);
    if (bodyClass) document.body.classList.remove(bodyClass);
    onEnd(offset);
  };
  window.addEventListener('pointermove', move, { signal: listeners.signal });
  for (const type of ['pointerup', 'pointercancel', 'blur']) {
    window.addEventListener(type, end, { signal: listeners.signal });
  }
}
