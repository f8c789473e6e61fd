// Scholarly search, the user's library and its export. What a turn decides about literature is in turn-decisions.ts.

export { MAX_BATCH_QUERIES } from './scholarly/batch/batch-plan.ts';
export type { ResearchEngineOptions } from './scholarly/engine-options.ts';
export { romanizeNames } from './scholarly/person-identity.ts';
export { webAccess } from './scholarly/portal-search.ts';
export { readResearchRecords } from './scholarly/read-record.ts';
export { authorKey, folded } from './text-keys.ts';
export { exportResearchRecords } from './scholarly/reference-export.ts';
export { ResearchEngine } from './scholarly/research-engine.ts';
export { RESEARCH_LIBRARY_FILE, ResearchLibrary } from './scholarly/research-library.ts';
export { hasResearchSearchSubject, tidyQuery } from './search-subject.ts';
