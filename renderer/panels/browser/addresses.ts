const SEARCH_PAGE = 'https://www.bing.com/search?q=';

export const START_SITES = {
  'Google Scholar': 'https://scholar.google.com/',
  Crossref: 'https://search.crossref.org/',
  FAO: 'https://www.fao.org/',
  CNKI: 'https://www.cnki.net/',
};

export const isWebAddress = (text: string) => /^https?:\/\//i.test(text);

/** Whether two texts are one address: "https://a.example" and "https://a.example/" are. */
export function isSameAddress(one: string, other: string): boolean {
  return one === other || (URL.canParse(one) && URL.parse(one)?.href === URL.parse(other)?.href);
}

/** Where the text of the address field leads; empty for blank text. */
export function addressFor(fieldText: string): string {
  const text = fieldText.trim();
  if (!text || isWebAddress(text)) return text;
  return /^[\w.-]+\.[a-z]{2,}(\/.*)?$/i.test(text)
    ? `https://${text}`
    : SEARCH_PAGE + encodeURIComponent(text.toWellFormed());
}

export function pageName({ url, title }: { url: string; title: string }): string {
  return title || URL.parse(url)?.hostname || '网页';
}
