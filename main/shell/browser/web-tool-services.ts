/*
 * Ties the agent's web tools to the shell's services for one task. Search and page reading are not
 * told the task, whereas each browser call passes its id, so the agent can't name another task's
 * page.
 */
import { inspectAgentReach, queryAgentReach } from '../../research/agent-reach.ts';
import type { AgentToolServices } from '../../tools/agent-tools.ts';
import type { Shell } from '../shell.ts';

export function webToolServices({ webResearch, researchBrowser }: Shell, taskId: string): AgentToolServices {
  return {
    webSearch: (input, signal, onProgress) => webResearch.search(input, signal, onProgress),
    readWebPage: (url, signal) => webResearch.readPage(url, signal),
    inspectAgentReach: (signal) => inspectAgentReach(undefined, signal),
    // Inspects afresh before every query instead of keeping an earlier answer; one signal covers
    // both steps.
    queryAgentReach: async (input, signal) =>
      queryAgentReach(input, await inspectAgentReach(undefined, signal), undefined, signal),
    browserOpenPage: (url, signal) => researchBrowser.open(taskId, url, signal),
    browserInspectPage: () => researchBrowser.inspect(taskId),
    browserClick: (targetId) => researchBrowser.click(taskId, targetId),
    browserType: (targetId, text) => researchBrowser.type(taskId, targetId, text),
    browserClose: () => researchBrowser.close(taskId),
  };
}
