/*
 * Searches a task's workspace as the user types, waiting for a pause before sending the request.
 * Each change takes a new request token, and results, errors and the end of searching count only
 * while their token is the latest.
 */
import { useEffect, useRef, useState } from 'react';
import type { WorkspaceSearchHit } from '../../../contracts/workspace.ts';
import { useShell } from '../../shell/shell-context.ts';
import { useLatestRequest } from '../pieces/pieces.ts';
import { workspaceRequests } from './workspace-requests.ts';

const TYPING_PAUSE_MS = 220;

export function useFileSearch(taskId: string) {
  const { attempt } = useShell();
  const beginRequest = useLatestRequest();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [query, setQuery] = useState('');
  const [hits, setHits] = useState<WorkspaceSearchHit[]>([]);
  const [searching, setSearching] = useState(false);
  // Drops a search still waiting for its pause when the component goes away.
  useEffect(() => () => clearTimeout(timer.current), []);

  const search = async (words: string, isLatest: () => boolean) => {
    try {
      const found = await workspaceRequests().searchWorkspace(words, taskId);
      if (isLatest()) setHits(found);
    } catch (failure) {
      // A failure of an outdated search is swallowed; the latest one is thrown on to attempt.
      if (isLatest()) throw failure;
    } finally {
      if (isLatest()) setSearching(false);
    }
  };

  const changeQuery = (text: string) => {
    // Taken at the keystroke, not after the pause, so a running search is outdated at once, also
    // when the text is cleared.
    const isLatest = beginRequest();
    const words = text.trim();
    clearTimeout(timer.current);
    setQuery(text);
    // The pause counts as searching, or the list would claim to have found nothing.
    setSearching(words !== '');
    if (!words) return setHits([]);
    timer.current = setTimeout(() => void attempt('搜索失败', () => search(words, isLatest)), TYPING_PAUSE_MS);
  };
  return { query, hits, searching, isSearchMode: query.trim() !== '', changeQuery };
}
