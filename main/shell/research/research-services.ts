import { join } from 'node:path';
import { RESEARCH_LIBRARY_FILE, ResearchEngine, ResearchLibrary, webAccess } from '../../research/research.ts';
import { TerminologyEngine } from '../../research/terminology.ts';
import type { AgentToolServices } from '../../tools/agent-tools.ts';
import type { buildWebServices } from '../browser/web-services.ts';

type WebServices = Pick<ReturnType<typeof buildWebServices>, 'institutionalFetch' | 'plainFetch' | 'webResearch'>;

/** Scholarly requests go through the user's browser session, with its proxy, VPN and library logins. */
export function buildResearchServices(userData: string, { institutionalFetch, plainFetch, webResearch }: WebServices) {
  const engine = new ResearchEngine({
    fetch: institutionalFetch,
    contactEmail: process.env.QUILLFEN_RESEARCH_EMAIL,
    ...webAccess(webResearch),
  });
  return {
    researchLibrary: new ResearchLibrary(join(userData, RESEARCH_LIBRARY_FILE), engine),
    terminologyEngine: new TerminologyEngine({ fetch: plainFetch }),
  };
}

export function researchToolServices({
  researchLibrary: { engine },
  terminologyEngine,
}: ReturnType<typeof buildResearchServices>): AgentToolServices {
  return {
    researchSearch: (input, signal, onProgress) => engine.search(input, signal, onProgress),
    researchBatchSearch: (input, signal, onProgress) => engine.searchBatch(input, signal, onProgress),
    terminologySearch: (input, onProgress) => terminologyEngine.search(input, onProgress),
  };
}
