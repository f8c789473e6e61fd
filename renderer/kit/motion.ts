/**
 * Lets animations run unless the system setting or a `.motion-off` element in the page forbids
 * them.
 */
export const REDUCED_MOTION_QUERY = '(prefers-reduced-motion: reduce)';

export function motionAllowed(): boolean {
  return !window.matchMedia?.(REDUCED_MOTION_QUERY).matches && !document.querySelector('.motion-off');
}
