export type ResearchTab = 'search' | 'saved' | 'resources' | 'terms';

export interface Opening {
  tab: ResearchTab;
  query: string;
  term: string;
}

/** How the page opens for the row of the inspector that led to it. */
export function openingFor(seed: string): Opening {
  if (seed.includes('术语')) return { tab: 'terms', query: '', term: '土壤' };
  if (/标准|方法学/.test(seed)) return { tab: 'resources', query: '', term: '' };
  return {
    tab: 'search',
    query: seed === '文献与报告' ? 'soil fertility fertilization agricultural GIS' : seed,
    term: '',
  };
}
