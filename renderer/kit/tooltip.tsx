/*
 * Shows a tooltip for an element under the pointer or with keyboard focus. `useTooltip` holds that
 * element as the anchor; while it is set and there is a text, `Tooltip` is drawn through a portal
 * into the body. The tooltip measures the anchor, places itself by its own width after each
 * render, and measures again when the page scrolls or the window is resized or zoomed.
 */
import { type FocusEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { type Box, measureBox, onWindowResize, type Point, windowSize } from './zoom.ts';

export type TooltipPlacement = 'up' | 'down';

/**
 * Finds a shortcut at the very end of the text: in `Save Ctrl+S` the group holds `Ctrl+S`, and the
 * space before it belongs to the match.
 */
export const tooltipShortcutPattern = /\s+(Ctrl(?:\+[A-Za-z0-9`]+)+)$/;

const WINDOW_MARGIN_PX = 8;
const GAP_PX = 4;
const TOOLTIP_HEIGHT_PX = 24;

export function TooltipLabel({ text }: { text: string }) {
  const shortcut = tooltipShortcutPattern.exec(text);
  if (!shortcut) return text;
  return (
    <>
      {text.slice(0, shortcut.index)} <kbd className="cap">{shortcut[1]}</kbd>
    </>
  );
}

/** The tooltip's centre, and the edge of it that faces the button. */
export function floatingTooltipPosition(box: Box, halfWidth: number, placement: TooltipPlacement): Point {
  // For a button at 10 with a width of 20 and a half width of 60, the centre moves from 20 to 68,
  // which leaves the margin of 8 at the left. The right limit is applied last and wins if both
  // cannot be kept.
  const centre = Math.max(box.left + box.width / 2, halfWidth + WINDOW_MARGIN_PX);
  return {
    left: Math.min(centre, windowSize().width - WINDOW_MARGIN_PX - halfWidth),
    top: placement === 'down' ? box.bottom + GAP_PX : Math.max(WINDOW_MARGIN_PX, box.top - GAP_PX),
  };
}

function Tooltip({ anchor, text, placement }: { anchor: HTMLElement; text: string; placement: TooltipPlacement }) {
  const ref = useRef<HTMLSpanElement>(null);
  const [box, setBox] = useState(() => measureBox(anchor));
  // Nothing can be drawn above the page's top edge.
  const side = box.top < TOOLTIP_HEIGHT_PX + 2 * GAP_PX ? 'down' : placement;

  useEffect(() => {
    const follow = () => setBox(measureBox(anchor));
    const stopWatching = onWindowResize(follow);
    // Scroll events of inner containers do not bubble, so they are heard in the capture phase.
    window.addEventListener('scroll', follow, true);
    return () => {
      stopWatching();
      window.removeEventListener('scroll', follow, true);
    };
  }, [anchor]);

  // Runs after every render, because the text, the box and the side all affect the place. As a
  // layout effect it acts before the browser paints, so the tooltip is not seen unplaced.
  useLayoutEffect(() => {
    if (!ref.current) return;
    const { left, top } = floatingTooltipPosition(box, ref.current.offsetWidth / 2, side);
    Object.assign(ref.current.style, { left: `${left}px`, top: `${top}px` });
  });

  return createPortal(
    <span ref={ref} className={`tooltip clip ${side}`} role="tooltip">
      <TooltipLabel text={text} />
    </span>,
    document.body,
  );
}

/** Spread `handlers` on an element and draw `tooltip` beside it. Without a text nothing shows. */
export function useTooltip(text: string | undefined, placement: TooltipPlacement = 'up') {
  const [anchor, setAnchor] = useState<HTMLElement>();
  // For clicks this is bound to the capture phase, so a child that stops the event cannot keep the
  // tooltip open.
  const hide = () => setAnchor(undefined);
  return {
    tooltip: anchor && text ? <Tooltip anchor={anchor} text={text} placement={placement} /> : null,
    handlers: {
      onPointerEnter: (event: PointerEvent<HTMLElement>) => setAnchor(event.currentTarget),
      onPointerLeave: hide,
      // The focus that a closing menu hands back after a click is no request for help.
      onFocus: ({ currentTarget }: FocusEvent<HTMLElement>) => {
        if (currentTarget.matches(':focus-visible')) setAnchor(currentTarget);
      },
      onBlur: hide,
      onClickCapture: hide,
    },
  };
}
