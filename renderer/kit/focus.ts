import { type KeyboardEvent, type RefObject, useLayoutEffect } from 'react';

const FOCUSABLE = ':is(button, input, select, textarea, summary, a[href], [tabindex]):not(:disabled, [tabindex="-1"])';

function focusableIn(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.checkVisibility?.() ?? true,
  );
}

function handFocusBack(heir: HTMLElement): void {
  const focus = () => heir.focus({ preventScroll: true });
  focus();
  // What a page covers stays hidden, and so refuses the focus, until that page is out of the document.
  if (document.activeElement !== heir) queueMicrotask(() => document.activeElement === document.body && focus());
}

/**
 * Gives the focus to the element marked `data-autofocus`, else to the layer itself, and hands it back when the layer
 * goes, unless something else has taken it meanwhile. With `leave` the layer only hands it back. With `hold` the page
 * below cannot take it: what asks for the focus there gets it when the layer goes.
 */
export function useLayerFocus(layer: RefObject<HTMLElement | null>, grip: 'leave' | 'take' | 'hold' = 'take'): void {
  useLayoutEffect(() => {
    const element = layer.current;
    let heir: EventTarget | null = document.activeElement;
    const take = () => {
      const target = element?.querySelector<HTMLElement>('[data-autofocus]') ?? element;
      target?.focus({ preventScroll: true });
      return target;
    };
    const takeBack = (event: FocusEvent) => {
      heir = event.target;
      take();
    };

    const taken = grip === 'leave' ? undefined : take();
    if (taken instanceof HTMLInputElement) taken.select();
    const page = grip === 'hold' ? document.getElementById('root') : null;
    page?.addEventListener('focusin', takeBack);
    return () => {
      page?.removeEventListener('focusin', takeBack);
      const isOurs = document.activeElement === document.body || element?.contains(document.activeElement);
      if (isOurs && heir instanceof HTMLElement) handFocusBack(heir);
    };
  }, [layer, grip]);
}

/** A key handler for a modal layer: Tab goes round inside it. */
export function keepTabInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab') return;
  const stops = focusableIn(event.currentTarget);
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (event.target !== from && event.target !== event.currentTarget) return;
  event.preventDefault();
  to?.focus();
}

/** A key handler for a menu: the arrows, Home and End move the focus among its items. */
export function moveFocusByArrows(event: KeyboardEvent<HTMLElement>): void {
  const items = focusableIn(event.currentTarget);
  const index = items.findIndex((item) => item === document.activeElement);
  const targets: Record<string, number> = {
    ArrowDown: (index + 1) % items.length,
    ArrowUp: Math.max(index, 0) - 1,
    Home: 0,
    End: -1,
  };
  const target = targets[event.key];
  if (target === undefined) return;
  event.preventDefault();
  items.at(target)?.focus();
}

/** A key handler that makes a row which is no button answer like one. */
export function clickOnEnterOrSpace(event: KeyboardEvent<HTMLElement>): void {
  if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
  event.preventDefault();
  event.currentTarget.click();
}
