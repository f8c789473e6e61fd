import { useEffect, useRef, useState } from 'react';

const REDRAW_INTERVAL_MS = 140;

/**
 * While `isPaced`, follows the text so that no frame has much to draw: finished blocks come one a frame, the open
 * last one only a few times a second. Otherwise it is the text itself.
 */
export function usePacedText(text: string, isPaced: boolean): string {
  const [shown, setShown] = useState(text);
  const shownAt = useRef(0);
  useEffect(() => {
    if (!isPaced || text === shown) return;
    const show = (part: string) => {
      shownAt.current = performance.now();
      setShown(part);
    };
    const blockEnd = text.indexOf('\n\n', shown.length + 1);
    if (blockEnd >= 0) {
      const frame = requestAnimationFrame(() => show(text.slice(0, blockEnd)));
      return () => cancelAnimationFrame(frame);
    }
    const timer = setTimeout(() => show(text), Math.max(0, shownAt.current + REDRAW_INTERVAL_MS - performance.now()));
    return () => clearTimeout(timer);
  }, [text, shown, isPaced]);
  return isPaced ? shown : text;
}
