/*
 * Gathers the seven search tools into one list, so that code which offers tools can take the
 * family whole; each tool is defined in its own module.
 */
import { agentReachQuery, inspectAgentReach } from './agent-reach.ts';
import { researchSearchBatch } from './batch-search.ts';
import { researchSearch } from './literature-search.ts';
import { investigateAcademicPerson } from './person/investigation.ts';
import { terminologySearch } from './terminology-search.ts';
import { webSearch } from './web-search.ts';

export const searchTools = [
  researchSearch,
  researchSearchBatch,
  investigateAcademicPerson,
  webSearch,
  inspectAgentReach,
  agentReachQuery,
  terminologySearch,
];
