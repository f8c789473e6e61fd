/*
 * Decides window sizes, closing and zoom from its arguments alone, without any state.
 */
import { normalizeWindowCloseBehavior } from '../../../contracts/settings.ts';
import { clamp } from '../../../contracts/values.ts';
import type { WindowSize } from '../../desktop/desktop.ts';

export const MIN_WINDOW_SIZE: WindowSize = { width: 760, height: 620 };
export const FULL_WINDOW_SIZE: WindowSize = { width: 1200, height: 820 };
const SCREEN_MARGIN = 80;

export function initialWindowSize(workArea: WindowSize): WindowSize {
  // An area 1,000 wide gives 920, and one of 1,920 is held at 1,200. At 700 the minimum of 760
  // wins, although it exceeds the area.
  const fit = (side: keyof WindowSize) =>
    clamp(Math.round(workArea[side]) - SCREEN_MARGIN, MIN_WINDOW_SIZE[side], FULL_WINDOW_SIZE[side]);
  return { width: fit('width'), height: fit('height') };
}

export function shouldMinimizeWindowOnClose(behavior: unknown, isQuitting: boolean): boolean {
  return !isQuitting && normalizeWindowCloseBehavior(behavior) === 'minimize';
}

export function nextZoomFactor(current: number, direction: string): number {
  if (direction === 'reset') return 1;
  // Rounding to tenths keeps floating-point errors from adding up over repeated steps. Any
  // direction but 'in' and 'reset' zooms out.
  return clamp(Math.round((current + (direction === 'in' ? 0.1 : -0.1)) * 10) / 10, 0.8, 1.4);
}
