// What the task's earlier answers say. They were held against their evidence when they were given, so a user may have them
// shortened, translated or polished without another search, and a new answer may compare its figures with theirs.

import { createScientificClaimEvidenceLedger, type ScientificClaimEvidenceLedger } from './claim-evidence-ledger.ts';
import { readClaims } from './claims.ts';
import { statedFigures } from './evidence-anchors.ts';
import { recordAbstract } from './read-pages.ts';
import type { SlicedWork } from '../sliced-work.ts';

/** The closing note that names the figures which nothing explained. They are no better founded now. */
const OPEN_FIGURES = /^> 待核对：.*$/m;

/** Each answer is read once, and only when a draft is audited. */
export function* recordEarlierAnswers(ledger: ScientificClaimEvidenceLedger): SlicedWork<void> {
  const unlinked: string[] = [];
  for (const answer of ledger.earlierAnswers.splice(0)) {
    const openFigures = [...(OPEN_FIGURES.exec(answer)?.[0] ?? '').matchAll(/“([^”]+)”/g)].map(([, figure]) => figure!);
    for (const { sentence, citedUrls, paragraphUrls } of readClaims(answer, createScientificClaimEvidenceLedger())) {
      yield;
      if (openFigures.some((figure) => sentence.text.includes(figure))) continue;
      const urls = [...citedUrls, ...paragraphUrls];
      for (const url of urls) recordAbstract(ledger.earlierPages, [url], sentence.text);
      if (urls.length === 0) unlinked.push(sentence.text);
    }
  }
  if (unlinked.length > 0) ledger.earlierFigures = yield* statedFigures(unlinked.join('\n'));
}
