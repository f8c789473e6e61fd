/*
 * Holds the term and language of the terminology search and sends them on request, with useLookup
 * keeping the answer. Changing the language does not repeat the search.
 */
import { useState } from 'react';
import type { TerminologyResponse, TermLanguage } from '../../../contracts/terminology.ts';
import { useShell } from '../../shell/shell-context.ts';
import type { ResearchRequests } from './research-requests.ts';
import { useLookup } from './use-lookup.ts';

const CONCEPT_LIMIT = 14;

export type TermSearch = ReturnType<typeof useTermSearch>;

export function useTermSearch(requests: ResearchRequests, initialTerm: string) {
  const shell = useShell();
  const [term, setTerm] = useState(initialTerm);
  const [language, setLanguage] = useState<TermLanguage>('zh');
  const lookup = useLookup<TerminologyResponse>('术语检索失败');

  const runTermSearch = () => {
    // Blank input is caught here and sends nothing, so the last answer stays. One character is
    // enough, unlike in the literature search, since a single Chinese character can be a term.
    const query = term.trim();
    if (query) lookup.awaitAnswer(requests.searchTerminology({ query, language, limit: CONCEPT_LIMIT }));
    else shell.showToast('请输入需要核对的专业术语', 'failure');
  };
  return {
    term,
    setTerm,
    language,
    setLanguage,
    runTermSearch,
    response: lookup.answer,
    isSearching: lookup.isSearching,
  };
}
