/*
 * Joins the library index of the listed tasks with the stored favourites, a list of entry keys.
 */
import { useMemo } from 'react';
import { sharedList, useStableCallback, useStoredValue } from '../../kit/kit.ts';
import { useShellState } from '../shell-context.ts';
import { buildLibraryIndex } from './library-index.ts';

const storedFavorites = sharedList('quillfen.library.favorites');

export function useLibrary() {
  const tasks = useShellState((state) => state.listedTasks);
  // Rebuilt only when listedTasks is replaced, not on every render of the page.
  const index = useMemo(() => buildLibraryIndex(tasks), [tasks]);
  const [favorites, setFavorites] = useStoredValue(storedFavorites);
  // Drops the key if it is held, else appends it.
  const toggleFavorite = useStableCallback((key: string) =>
    setFavorites(favorites.includes(key) ? favorites.filter((other) => other !== key) : [...favorites, key]),
  );
  return { index, favorites, toggleFavorite };
}
