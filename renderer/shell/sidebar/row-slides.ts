/*
 * Measures the marked rows after each render and animates those that have moved, starting from
 * where they stood before.
 */
import { type RefObject, useLayoutEffect, useRef } from 'react';
import { isSameList, motionAllowed } from '../../kit/kit.ts';

const SLIDE: KeyframeAnimationOptions = { duration: 240, easing: 'cubic-bezier(.22,1,.36,1)' };

/** When one of `causes` has changed, each row with a reorder key slides from its old place to its new one. */
export function useRowSlides(container: RefObject<HTMLElement | null>, causes: readonly unknown[]): void {
  const last = useRef({ causes, tops: new Map<string | undefined, number>() });
  useLayoutEffect(() => {
    const rows = [...(container.current?.querySelectorAll<HTMLElement>('[data-reorder-key]') ?? [])];
    const tops = new Map(rows.map((row) => [row.dataset.reorderKey, row.offsetTop]));
    const before = last.current;
    // Stored before the early return, so that the next slide starts from the latest layout even if
    // this render had no cause to animate.
    last.current = { causes, tops };
    if (isSameList(before.causes, causes) || !motionAllowed()) return;

    for (const row of rows) {
      const key = row.dataset.reorderKey;
      // A row moved from 80 to 40 gives 40: it starts 40px lower, at its old place, and slides up.
      // A new row gives NaN.
      const way = (before.tops.get(key) ?? Number.NaN) - (tops.get(key) ?? 0);
      // Written as a negation because NaN fails each comparison, so new rows are skipped too.
      if (!(Math.abs(way) >= 0.5) || row.matches('.dragging')) continue;
      for (const running of row.getAnimations()) running.cancel();
      row.animate({ transform: [`translateY(${way}px)`, 'none'] }, SLIDE);
    }
  });
}
