// What ties scholarly retrieval to a turn of the agent. Pure functions: importing them loads no search engine.

export { enforceResearchAnswerBoundaries, type SearchReach } from './answer-boundaries.ts';
export { shouldRetrieveResearch } from './literature-need.ts';
export { buildResearchSearchInput } from './prompt-search-input.ts';
export { researchContext } from './research-context.ts';
export { isAboutOwnThings, shouldRetrieveWeb } from './web-need.ts';
