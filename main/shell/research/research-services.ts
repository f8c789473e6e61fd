/*
 * Builds the research library and the terminology engine over the web services, then exposes their
 * searches as agent tools. The first function makes the long-lived objects, and the second only
 * wraps the bundle it returned. Scholarly searches and terminology searches use different fetch
 * functions.
 */
import { join } from 'node:path';
import { RESEARCH_LIBRARY_FILE, ResearchEngine, ResearchLibrary, webAccess } from '../../research/research.ts';
import { TerminologyEngine } from '../../research/terminology.ts';
import type { AgentToolServices } from '../../tools/agent-tools.ts';
import type { buildWebServices } from '../browser/web-services.ts';

/** Scholarly requests go through the user's browser session, with its proxy, VPN and library logins. */
export function buildResearchServices(userData: string, web: ReturnType<typeof buildWebServices>) {
  // The spread of webAccess stands last, so a field of the same name there would replace one set
  // above it.
  const engine = new ResearchEngine({
    fetch: web.institutionalFetch,
    startClient: (signal) => web.webBrowser.prepareRequests(signal),
    contactEmail: process.env.QUILLFEN_RESEARCH_EMAIL,
    ...webAccess(web.webResearch),
  });
  return {
    researchLibrary: new ResearchLibrary(join(userData, RESEARCH_LIBRARY_FILE), engine),
    terminologyEngine: new TerminologyEngine({ fetch: web.plainFetch }),
  };
}

/**
 * The engine is taken from the library, so no second one is built for the tools. Batch and single
 * searches accept a signal to stop them; the terminology search is given none.
 */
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
