// One JSON document on disk that survives crashes and damaged files.

export { type DurableLoad, loadDurableJson } from './durable/load.ts';
export { type DurableWriteOptions, persistDurableJson } from './durable/persist.ts';
export type { DurableMemory } from './durable/primary.ts';
export { durableJsonSidecars } from './durable/sidecars.ts';
