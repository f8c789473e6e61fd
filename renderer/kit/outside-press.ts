/*
 * Calls back when a pointer press lands outside all the given regions, for layers that close on
 * such a press. One listener on the window serves while `active` is set, and it works with the
 * latest regions and callback without being added anew.
 */
import { type RefObject, useEffect } from 'react';
import { useStableCallback } from './memoising.ts';

/** A selector, an element, or a reference to one. */
export type Region = string | Element | RefObject<Element | null> | null | undefined;

function contains(region: Region, target: Element): boolean {
  if (typeof region === 'string') return target.closest(region) !== null;
  // A reference is read at the time of the press, and an empty one contains nothing.
  return (region instanceof Element ? region : region?.current)?.contains(target) ?? false;
}

export function useOutsidePress(active: boolean, inside: readonly Region[], onPress: () => void): void {
  const press = useStableCallback(({ target }: PointerEvent) => {
    if (!(target instanceof Element && inside.some((region) => contains(region, target)))) onPress();
  });
  useEffect(() => {
    if (!active) return undefined;
    // Listens in the capture phase, so a handler further down that stops the event cannot hide the
    // press.
    window.addEventListener('pointerdown', press, true);
    return () => window.removeEventListener('pointerdown', press, true);
  }, [active, press]);
}
