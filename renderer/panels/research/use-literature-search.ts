/*
 * Keeps the fields of the literature search, checks them and sends the request through useLookup,
 * which holds the answer. The same query and sources can also be opened as a portal page in the
 * in-app browser, which leaves the answer untouched.
 */
import { useState } from 'react';
import type { ResearchRecord, ResearchSearchResponse, ResearchSort } from '../../../contracts/research.ts';
import type { ResearchSource } from '../../../contracts/research-sources.ts';
import { openInAppBrowser } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import type { ResearchRequests } from './research-requests.ts';
import { DEFAULT_SOURCES, deepSearchUrl } from './sources.ts';
import { useLookup } from './use-lookup.ts';

const MIN_QUERY_CHARS = 2;
const RESULT_LIMIT = 30;

interface SearchFields {
  query: string;
  yearFrom: string;
  yearTo: string;
  sort: ResearchSort;
  sources: ResearchSource[];
}

export type LiteratureSearch = ReturnType<typeof useLiteratureSearch>;

export function useLiteratureSearch(
  requests: ResearchRequests,
  initialQuery: string,
  select: (record?: ResearchRecord) => void,
) {
  const shell = useShell();
  const [fields, setFields] = useState<SearchFields>({
    query: initialQuery,
    yearFrom: '',
    yearTo: '',
    sort: 'relevance',
    sources: DEFAULT_SOURCES,
  });
  // An answer without records passes undefined on, so a selection from the previous answer does
  // not linger.
  const lookup = useLookup<ResearchSearchResponse>('文献检索失败', ({ records }) => select(records[0]));
  // The trimmed text is what gets checked and sent, while the input keeps its spaces; " a " counts
  // as one character and is refused.
  const query = fields.query.trim();
  const { sources, sort } = fields;

  const runLiteratureSearch = () => {
    if (query.length < MIN_QUERY_CHARS) return shell.showToast('请输入至少 2 个字符的检索词', 'failure');
    if (!sources.length) return shell.showToast('请至少选择一个检索来源', 'failure');
    // An empty year must become undefined, since Number('') would give 0 and set a bound at year
    // 0. "2020" and "" give 2020 and undefined, a range open at the end.
    const [yearFrom, yearTo] = [fields.yearFrom, fields.yearTo].map((year) => (year ? Number(year) : undefined));
    lookup.awaitAnswer(requests.searchResearch({ query, yearFrom, yearTo, sort, sources, limit: RESULT_LIMIT }));
  };

  const openPortal = () => {
    if (query.length < MIN_QUERY_CHARS) return shell.showToast('请先输入检索词', 'failure');
    openInAppBrowser(deepSearchUrl(query, sources));
    shell.showToast('已在机构会话中打开深度检索；校园网、VPN 与登录状态可直接生效');
  };

  // Merging into the current state rather than the rendered fields keeps both of two changes made
  // before the next render.
  const change = (changed: Partial<SearchFields>) => setFields((current) => ({ ...current, ...changed }));
  return { fields, change, runLiteratureSearch, openPortal, response: lookup.answer, isSearching: lookup.isSearching };
}
