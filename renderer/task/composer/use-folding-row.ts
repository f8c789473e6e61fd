import { type RefObject, useLayoutEffect, useRef } from 'react';

const FOLDS = ['none', 'hints', 'words'];

/**
 * The action row's words give way before the model's name is shortened. The style sheet can fold them only by the
 * row's width; how long the name is has to be measured.
 */
export function useFoldingRow(): RefObject<HTMLDivElement | null> {
  const rowRef = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const row = rowRef.current;
    if (!row) return;
    const fit = () => {
      const name = row.querySelector('.model > .clip');
      for (const fold of FOLDS) {
        row.dataset.folded = fold;
        if (!name || name.scrollWidth <= name.clientWidth) return;
      }
    };
    const size = new ResizeObserver(fit);
    const content = new MutationObserver(fit);
    size.observe(row);
    content.observe(row, { childList: true, characterData: true, subtree: true });
    return () => {
      size.disconnect();
      content.disconnect();
    };
  }, []);
  return rowRef;
}
