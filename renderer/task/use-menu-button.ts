import { type RefObject, useRef } from 'react';
import { measureBox, type Placement, placeBelow } from '../kit/kit.ts';

/** A reference for a button, and the place of its menu: below it where there is room, else above it. */
export function useMenuButton(edge: 'left' | 'right'): [RefObject<HTMLButtonElement | null>, Placement] {
  const button = useRef<HTMLButtonElement>(null);
  return [button, (size) => placeBelow(measureBox(button.current ?? document.body), edge)(size)];
}
