// The pages that an attempt has read, each under all of its addresses.

import { distinct } from '../../../contracts/values.ts';
import { finishAtOnce, type SlicedWork } from '../sliced-work.ts';
import { type EvidenceAnchors, evidenceAnchors, mergeEvidenceAnchors } from './evidence-anchors.ts';

export interface ReadPage extends EvidenceAnchors {
  addresses: string[];
  /** Abstracts wait here until a sentence cites them: a batch brings 500, and an answer cites a few. */
  pendingTexts: string[];
  /** The texts that were read from the page itself. A browser returns the same one again and again. */
  readTexts: Set<string>;
}

export type ReadPages = Map<string, ReadPage>;

/** Empty when the text is no address. */
export function normalizeUrl(text: string): string {
  const address = text.trim().replace(/(?<![),.;，。；])[),.;，。；]+$/, '');
  if (!URL.canParse(address)) return '';
  const url = new URL(address);
  url.hash = '';
  return url.href
    .replace(/\/$/, '')
    .toLowerCase()
    .replace(
      /^https?:\/\/(?:dx\.)?doi\.org\/(.*)/,
      (_link, doi: string) => `https://doi.org/${doi.replaceAll('%2f', '/')}`,
    );
}

export function* recordPageText(pages: ReadPages, addresses: string[], text: string): SlicedWork<void> {
  const page = pageAt(pages, addresses);
  if (!page || page.readTexts.has(text)) return;
  page.readTexts.add(text);
  mergeEvidenceAnchors(page, yield* evidenceAnchors(text));
}

export function recordAbstract(pages: ReadPages, addresses: string[], text: string): void {
  const page = pageAt(pages, addresses);
  if (page && !page.pendingTexts.includes(text)) page.pendingTexts.push(text);
}

/** The page with nothing left to analyse. Its abstract goes first, so that a long page cannot crowd it out. */
export function analysedPage(page: ReadPage): ReadPage {
  if (page.pendingTexts.length === 0) return page;
  const anchors = finishAtOnce(evidenceAnchors(page.pendingTexts.splice(0).join('\n')));
  mergeEvidenceAnchors(anchors, page);
  return Object.assign(page, anchors);
}

/** The one page behind these addresses; pages that turn out to share an address become one. */
function pageAt(pages: ReadPages, given: string[]): ReadPage | undefined {
  const addresses = given.map(normalizeUrl).filter(Boolean);
  if (addresses.length === 0) return undefined;
  const [page = emptyPage(), ...others] = distinct(addresses.flatMap((address) => pages.get(address) ?? []));
  for (const other of others) {
    mergeEvidenceAnchors(page, other);
    page.pendingTexts.push(...other.pendingTexts);
    for (const text of other.readTexts) page.readTexts.add(text);
  }
  page.addresses = distinct([...page.addresses, ...addresses, ...others.flatMap((other) => other.addresses)]);
  for (const address of page.addresses) pages.set(address, page);
  return page;
}

function emptyPage(): ReadPage {
  return {
    numbers: new Set(),
    pConstraints: [],
    identifiers: new Set(),
    terms: new Set(),
    segments: [],
    coefficients: new Set(),
    ratios: new Set(),
    areaRates: new Set(),
    changes: [],
    hasGroupLetters: false,
    addresses: [],
    pendingTexts: [],
    readTexts: new Set(),
  };
}
