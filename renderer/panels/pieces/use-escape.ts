import { useEffect, useEffectEvent } from 'react';
import { isComposing } from '../../kit/kit.ts';

/** An open list of a `select` closes on Escape without marking the key as used. */
function isInOpenList({ target }: KeyboardEvent): boolean {
  return target instanceof Element && (target.closest('select')?.matches(':open') ?? false);
}

/** Closes a page on Escape, unless a layer, a control or an input method above it has used the key. */
export function useEscape(onEscape: () => void, enabled = true): void {
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    if (!enabled || event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    if (isInOpenList(event) || document.querySelector('[aria-modal="true"]')) return;
    event.preventDefault();
    event.stopPropagation();
    onEscape();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handleKey(event);
    document.addEventListener('keydown', listener);
    return () => document.removeEventListener('keydown', listener);
  }, []);
}
