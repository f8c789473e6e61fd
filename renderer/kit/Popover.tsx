import { type ComponentProps, type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { classNames } from './class-names.ts';
import { useLayerFocus } from './focus.ts';
import { isComposing } from './input-method.ts';
import { useStableCallback } from './memoising.ts';
import { type Region, useOutsidePress } from './outside-press.ts';
import type { Placement } from './placement.ts';
import { onWindowResize } from './zoom.ts';

type PlacedLayerProps = Omit<ComponentProps<'div'>, 'ref'> & { place: Placement };

/** Hangs on the body, so that no pane clips it, and is placed after each render by its measured size. */
export function PlacedLayer({
  place,
  className,
  layerRef,
  ...layer
}: PlacedLayerProps & { layerRef?: RefObject<HTMLDivElement | null> }) {
  const ownRef = useRef<HTMLDivElement>(null);
  const ref = layerRef ?? ownRef;
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    const { left, top } = place({ width: element.offsetWidth, height: element.offsetHeight });
    Object.assign(element.style, { left: `${left}px`, top: `${top}px` });
  });
  return createPortal(<div ref={ref} className={classNames('placed', className)} {...layer} />, document.body);
}

export interface PopoverProps extends PlacedLayerProps {
  /** On a press outside, on Escape, and when the window is resized or loses the focus. */
  onClose: () => void;
  /** The button that toggles the popover: a press on it is its own business. */
  opener?: Region;
  /** The field that the layer acts on keeps the focus, until an arrow key asks for the layer. */
  leavesFocus?: boolean;
}

/** A floating layer that holds the focus while it is mounted. */
export function Popover({ onClose, opener, leavesFocus, onKeyDown, className = 'popover', ...layer }: PopoverProps) {
  const ref = useRef<HTMLDivElement>(null);
  const close = useStableCallback(onClose);
  useLayerFocus(ref, leavesFocus ? 'leave' : 'take');
  useOutsidePress(true, [ref, opener], close);

  useEffect(() => {
    const stopWatching = onWindowResize(close);
    window.addEventListener('blur', close);
    return () => {
      stopWatching();
      window.removeEventListener('blur', close);
    };
  }, [close]);

  useEffect(() => {
    if (!leavesFocus) return undefined;
    const takeKey = (event: globalThis.KeyboardEvent) => {
      if (ref.current?.contains(document.activeElement)) return;
      if (event.key === 'ArrowDown') ref.current?.querySelector<HTMLElement>('button:enabled')?.focus();
      else close();
      if (event.key !== 'ArrowDown' && event.key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
    };
    window.addEventListener('keydown', takeKey, true);
    return () => window.removeEventListener('keydown', takeKey, true);
  }, [leavesFocus, close]);

  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    if (isComposing(event)) return;
    onKeyDown?.(event);
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    close();
  };
  return <PlacedLayer layerRef={ref} className={className} tabIndex={-1} onKeyDown={handleKey} {...layer} />;
}
