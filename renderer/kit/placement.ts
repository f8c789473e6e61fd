import { type Box, type Point, type Size, windowSize } from './zoom.ts';

/** Where a floating layer of the measured size goes. */
export type Placement = (size: Size) => Point;

const WINDOW_MARGIN_PX = 8;
const GAP_PX = 6;

/** As near to the point as the window allows. */
export function placeAt({ left, top }: Point): Placement {
  return ({ width, height }) => {
    const room = windowSize();
    const fit = (start: number, length: number, available: number) =>
      Math.round(Math.max(WINDOW_MARGIN_PX, Math.min(start, available - length - WINDOW_MARGIN_PX)));
    return { left: fit(left, width, room.width), top: fit(top, height, room.height) };
  };
}

/** Below the anchor where there is room, else above it; flush with its left or its right edge. */
export function placeBelow(anchor: Box, edge: 'left' | 'right' = 'right'): Placement {
  return (size) => {
    const fitsBelow = anchor.bottom + GAP_PX + size.height <= windowSize().height - WINDOW_MARGIN_PX;
    return placeAt({
      left: edge === 'left' ? anchor.left : anchor.right - size.width,
      top: fitsBelow ? anchor.bottom + GAP_PX : anchor.top - size.height - GAP_PX,
    })(size);
  };
}

export function placeBeside(anchor: Box): Placement {
  return placeAt({ left: anchor.right + GAP_PX, top: anchor.top });
}
