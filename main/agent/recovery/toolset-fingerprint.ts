/*
 * Hashes the playbook policy version, the gate names and the names and parameters of the built-in
 * tools into one short hex string, once, when the module loads. It hashes JSON text, so reordering
 * gates, tools or schema keys changes the result as surely as editing them.
 */
import { createHash } from 'node:crypto';
import { VERIFIED_AGENT_PLAYBOOK_POLICY_VERSION } from '../../store/store.ts';
import { agentToolDefinitions } from '../../tools/agent-tools.ts';

const FINGERPRINT_LENGTH = 24;

const HOST_GATES = [
  'retrieval-plan-v1',
  'execution-plan-v2-staleness',
  'execution-result-contract-v1',
  'untrusted-content-reference-monitor-v1',
  'adaptive-cognitive-v1',
  'model-behavior-control-v1',
  'write-after-verify-v1',
  'attachment-authorization-v1',
];

const toolset = {
  playbookPolicyVersion: VERIFIED_AGENT_PLAYBOOK_POLICY_VERSION,
  hostGates: HOST_GATES,
  tools: agentToolDefinitions.map(({ name, parameters }) => ({ name, parameters })),
};

/** Changes with the policy, the gates and any built-in tool's schema: lessons of another toolset aren't selected. */
export const AGENT_TOOLSET_FINGERPRINT = createHash('sha256')
  .update(JSON.stringify(toolset))
  .digest('hex')
  .slice(0, FINGERPRINT_LENGTH);
