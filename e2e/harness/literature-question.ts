// A model's part in the question about straw return, for the papers that `startScholarlySites` serves.

import type { Reply } from '../../main/testing/model-service.ts';
import { STRAW_PAPERS, STRAW_RUN } from '../../main/testing/scholarly-sites.ts';

const { meta, chinese, nullEffect } = STRAW_PAPERS;

/**
 * Two turns, the plan and then the batch of calls. A test adds the closing answer itself.
 */
export const SEARCH_STEPS: Reply[] = [{ toolCalls: [STRAW_RUN.plan] }, { toolCalls: [STRAW_RUN.batch] }];

export const FINDINGS = [
  { text: '秸秆还田使土壤有机碳显著提高 12.8%（P < 0.05）', label: 'Liu 2021', link: `https://doi.org/${meta.doi}` },
  { text: '黑土的微生物量碳提高 28.6%', label: '王建国 2022', link: `https://doi.org/${chinese.doi}` },
  {
    text: '30 cm 以下的有机碳则无显著变化（p = 0.41）',
    label: 'Powlson 2019',
    link: `https://doi.org/${nullEffect.doi}`,
  },
];

/**
 * Gives one list item per finding, with its source as a Markdown link. A test can pass altered
 * findings to get an answer with a wrong claim or source.
 */
export function citedAnswer(findings: typeof FINDINGS): string {
  return findings.map(({ text, label, link }) => `- ${text}（[${label}](${link})）。`).join('\n');
}
