/*
 * Maps each open source's identifier to the function that queries it; the type demands an entry
 * per OpenSource, so a source added there needs an adapter here to compile.
 */
import type { OpenSource } from '../../../../contracts/research-sources.ts';
import type { Adapter } from './adapter.ts';
import { arxiv } from './arxiv.ts';
import { crossref } from './crossref.ts';
import { doaj } from './doaj.ts';
import { europePmc } from './europe-pmc.ts';
import { openAlex } from './openalex.ts';
import { pubmed } from './pubmed.ts';
import { semanticScholar } from './semantic-scholar.ts';

export const ADAPTERS: Record<OpenSource, Adapter> = {
  pubmed,
  crossref,
  arxiv,
  openalex: openAlex,
  'europe-pmc': europePmc,
  'semantic-scholar': semanticScholar,
  doaj,
};
