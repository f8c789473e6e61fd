// The page in which the agent of a task reads and works while the user watches.

export type * from './browser/records.ts';
export { ResearchBrowserController } from './browser/controller.ts';
