/*
 * Shows a status message near the bottom of the window, raised above the composer where there is
 * one. Its distance from the bottom is state, measured again when the composer or the window
 * changes size.
 */
import { CheckIcon, WarningIcon } from '@phosphor-icons/react';
import { useLayoutEffect, useState } from 'react';
import { measureBox, onWindowResize, windowSize } from './zoom.ts';

const LOWEST_PX = 21;
const ABOVE_COMPOSER_PX = 12;

export function Toast({ message, failed }: { message: string; failed?: boolean }) {
  const [bottom, setBottom] = useState<number>();

  useLayoutEffect(() => {
    const composer = document.querySelector('.task .composer');
    const measure = () => {
      const box = composer && measureBox(composer);
      // A missing composer, or one of no height, gives 0, and `LOWEST_PX` decides. In a window 800
      // high with the composer's top at 700 it is 800 - 700 + 12 = 112.
      const clearance = box?.height ? Math.ceil(windowSize().height - box.top + ABOVE_COMPOSER_PX) : 0;
      setBottom(Math.max(LOWEST_PX, clearance));
    };
    const observer = new ResizeObserver(measure);
    // Observing also reports the size once at the start, which brings the first measurement.
    observer.observe(composer ?? document.body);
    const stopWatching = onWindowResize(measure);
    return () => {
      observer.disconnect();
      stopWatching();
    };
  }, []);

  return (
    <div className="toast" role="status" style={{ bottom }}>
      {failed ? <WarningIcon /> : <CheckIcon />}
      {message}
    </div>
  );
}
