// What the task's earlier answers say of the sources that they link. They were held against those sources when they were
// given, so a user may have them shortened, translated or polished without another search.

import { createScientificClaimEvidenceLedger, type ScientificClaimEvidenceLedger } from './claim-evidence-ledger.ts';
import { readClaims } from './claims.ts';
import { recordAbstract } from './read-pages.ts';
import type { SlicedWork } from '../sliced-work.ts';

const LINK = /https?:\/\//;
/** The closing note that names the figures which nothing explained. They are no better founded now. */
const OPEN_FIGURES = /^> 待核对：.*$/m;

/** Each answer is read once, and only when a draft is audited. */
export function* recordEarlierAnswers({
  earlierAnswers,
  earlierPages,
}: ScientificClaimEvidenceLedger): SlicedWork<void> {
  for (const answer of earlierAnswers.splice(0).filter((text) => LINK.test(text))) {
    const openFigures = [...(OPEN_FIGURES.exec(answer)?.[0] ?? '').matchAll(/“([^”]+)”/g)].map(([, figure]) => figure!);
    for (const { sentence, citedUrls, paragraphUrls } of readClaims(answer, createScientificClaimEvidenceLedger())) {
      yield;
      if (openFigures.some((figure) => sentence.text.includes(figure))) continue;
      for (const url of [...citedUrls, ...paragraphUrls]) recordAbstract(earlierPages, [url], sentence.text);
    }
  }
}
