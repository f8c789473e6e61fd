import { useLayoutEffect, useRef } from 'react';

/** The ending of a cut name gets the larger part: files of one piece of work often differ only there. */
const BEGINNING_SHARE = 0.4;

let pen: CanvasRenderingContext2D | null = null;

function textWidth(text: string, font: string): number {
  pen ??= document.createElement('canvas').getContext('2d');
  if (!pen) return 0;
  pen.font = font;
  return pen.measureText(text).width;
}

/** The name without as much of its middle as makes it fit. */
function withoutMiddle(name: string, width: number, font: string): string {
  const characters = Array.from(name);
  for (let kept = characters.length - 1; kept > 1; kept--) {
    const beginning = Math.floor(kept * BEGINNING_SHARE);
    const removed = characters.length - kept;
    const shown = characters.toSpliced(beginning, removed, '…').join('');
    if (textWidth(shown, font) <= width) return shown;
  }
  return name;
}

function cutNames(frames: HTMLElement[]): void {
  // All are measured before the first is changed, or the page would be laid out anew for each.
  const shownTexts = frames.map((frame) => {
    const text = frame.firstElementChild;
    const width = frame.clientWidth;
    if (!text || text.scrollWidth <= width) return undefined;
    return withoutMiddle(text.textContent, width, getComputedStyle(frame).font);
  });
  for (const [index, frame] of frames.entries()) {
    const shown = shownTexts[index];
    if (shown === undefined) delete frame.dataset.shown;
    else frame.dataset.shown = shown;
  }
}

let sizes: ResizeObserver | undefined;

/** A file's name in one line, cut in its middle. The text itself stays whole, to be found and copied. */
export function FileName({ name }: { name: string }) {
  const ref = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const frame = ref.current;
    if (!frame) return undefined;
    const observer = (sizes ??= new ResizeObserver((changed) => {
      cutNames(changed.flatMap(({ target }) => (target instanceof HTMLElement ? target : [])));
    }));
    observer.observe(frame);
    return () => observer.unobserve(frame);
  }, [name]);
  return (
    <span ref={ref} className="file-name">
      <span>{name}</span>
    </span>
  );
}
