import { measureBox } from '../../kit/kit.ts';

/** The title bar, and the gaps above and below the layer. */
const CLEARANCE_PX = 60;

/** A reference for a layer that opens above the composer: tells its style how high it may grow. */
export function noteRoomAbove(layer: HTMLElement | null): void {
  if (!layer?.parentElement) return;
  layer.style.setProperty('--room-above', `${measureBox(layer.parentElement).top - CLEARANCE_PX}px`);
}
