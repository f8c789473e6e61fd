// Reading the public web: live search and the page reader, both behind the public-network guard.

export { domainOf, isWithinDomain } from './web/addresses.ts';
export { webSearchContext } from './web/evidence-block.ts';
export { decodeEntities } from './web/markup-text.ts';
export type { HostLookup } from './web/public-network.ts';
export type * from './web/records.ts';
export { WebResearchEngine } from './web/web-research-engine.ts';
