import { useEffect, useRef, useState } from 'react';

const REDRAW_INTERVAL_MS = 140;

/** While `isPaced`, follows the text only a few times a second; otherwise it is the text itself. */
export function usePacedText(text: string, isPaced: boolean): string {
  const [shown, setShown] = useState(text);
  const shownAt = useRef(0);
  useEffect(() => {
    if (!isPaced || text === shown) return;
    const show = () => {
      shownAt.current = performance.now();
      setShown(text);
    };
    const timer = setTimeout(show, Math.max(0, shownAt.current + REDRAW_INTERVAL_MS - performance.now()));
    return () => clearTimeout(timer);
  }, [text, shown, isPaced]);
  return isPaced ? shown : text;
}
