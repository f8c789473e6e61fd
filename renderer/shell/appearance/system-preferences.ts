/*
 * Turns browser preferences and page visibility into React hooks that render again when the value
 * changes. Each hook pairs an event subscription with a function that reads the current value
 * afresh.
 */
import { useSyncExternalStore } from 'react';
import { REDUCED_MOTION_QUERY } from '../../kit/kit.ts';

function mediaPreference(query: string): () => boolean {
  // Created once per query, outside the hook. A function made anew in each render would have React
  // unsubscribe and subscribe again every time.
  const subscribe = (listener: () => void) => {
    const media = window.matchMedia(query);
    media.addEventListener('change', listener);
    return () => media.removeEventListener('change', listener);
  };
  return function useMediaPreference() {
    return useSyncExternalStore(subscribe, () => window.matchMedia(query).matches);
  };
}

export function onVisibilityChange(listener: () => void): () => void {
  document.addEventListener('visibilitychange', listener);
  return () => document.removeEventListener('visibilitychange', listener);
}

export const useSystemPrefersDark = mediaPreference('(prefers-color-scheme: dark)');
const useReducedMotion = mediaPreference(REDUCED_MOTION_QUERY);

function usePageVisible(): boolean {
  return useSyncExternalStore(onVisibilityChange, () => !document.hidden);
}

export function useSceneMotion(): boolean {
  const reduced = useReducedMotion();
  // `usePageVisible()` stands on the left so that it runs in every render. Behind `!reduced &&` it
  // would be skipped under reduced motion, and the order of hooks would change.
  return usePageVisible() && !reduced;
}
