// Reading the public web: live search and the page reader, both behind the public-network guard.

export { domainOf, isWithinDomain, normalizedUrl } from './web/addresses.ts';
export { safeDate } from './web/dates.ts';
export { normalizeDoi } from './web/citation/identifiers.ts';
export { webSearchContext } from './web/evidence-block.ts';
export { GuardedFetch, type RequestFunction } from './web/guarded-fetch.ts';
export { attributeValue, compact, decodeEntities, xmlTag, xmlTags } from './web/markup-text.ts';
export type { HostLookup } from './web/public-network.ts';
export type * from './web/records.ts';
export { WebResearchEngine, type WebResearchOptions } from './web/web-research-engine.ts';
