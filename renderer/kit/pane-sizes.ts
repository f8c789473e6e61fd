/*
 * Holds the size limits of the resizable panes and fits a wanted size between them. Widths have
 * fixed bounds whose upper end a caller may replace through `max`. The height ceilings are worked
 * out from the window's size at each call, so a height that fitted before can be too large once
 * the window shrinks.
 */
import { clamp } from '../../contracts/values.ts';
import { windowSize } from './zoom.ts';

export const sidebarMinWidth = 252;
export const sidebarMaxWidth = 760;
export const sidebarDefaultWidth = 292;
export const sidePanelMinWidth = 328;
export const sidePanelMaxWidth = 820;
/** What the side panes leave for the conversation. */
export const taskMinWidth = 360;
export const toolDrawerMinHeight = 160;
export const composerMinHeight = 58;

const TITLEBAR_HEIGHT_PX = 44;
const RUBBER_BAND_GIVE_PX = 18;
const RUBBER_BAND_SHARE = 0.22;

export function clampSidebarWidth(width: number, max = sidebarMaxWidth): number {
  return clamp(width, sidebarMinWidth, max);
}

export function clampSidePanelWidth(width: number, max = sidePanelMaxWidth): number {
  return clamp(width, sidePanelMinWidth, max);
}

export function toolDrawerMaxHeight(): number {
  return clamp(Math.floor((windowSize().height - TITLEBAR_HEIGHT_PX) * 0.515), toolDrawerMinHeight, 480);
}

export function composerMaxHeight(): number {
  return clamp(Math.floor(windowSize().height * 0.58), 180, 520);
}

export function clampToolDrawerHeight(height: number): number {
  return clamp(Math.round(height), toolDrawerMinHeight, toolDrawerMaxHeight());
}

export function clampComposerHeight(height: number): number {
  return clamp(Math.round(height), composerMinHeight, composerMaxHeight());
}

/** A pane dragged below its minimum follows the pointer reluctantly. */
export function rubberBand(size: number, min: number): number {
  // With a minimum of 252, a wanted size of 202 gives 252 - 50 × 0.22 = 241. From about 82 pixels
  // below the minimum the give stays at 18, so the result never falls under 234.
  return size >= min ? size : min - Math.min(RUBBER_BAND_GIVE_PX, (min - size) * RUBBER_BAND_SHARE);
}
