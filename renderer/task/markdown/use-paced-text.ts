import { useEffect, useRef, useState } from 'react';

const REDRAW_INTERVAL_MS = 140;
const MAX_REST_LENGTH = 600;

/**
 * While it streams, follows the text so that no frame has much to draw: finished blocks come one a frame, the open
 * last one only a few times a second. What is left at the end comes at once, unless it is long.
 */
export function usePacedText(text: string, isStreaming: boolean): string {
  const [shown, setShown] = useState(text);
  const shownAt = useRef(0);
  const [hasStreamed] = useState(isStreaming);
  const isPaced =
    isStreaming || (hasStreamed && text.length - shown.length > MAX_REST_LENGTH && text.startsWith(shown));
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
