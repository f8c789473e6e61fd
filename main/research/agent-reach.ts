// The bridge to the outside tool Agent Reach: its health check, and read-only queries through its backends.

export { type AgentReachChannel, type AgentReachStatus, agentReachChannels } from '../../contracts/agent-reach.ts';
export { type CommandRunner, runAgentReachCommand } from './reach/command-runner.ts';
export { inspectAgentReach } from './reach/health-check.ts';
export { type AgentReachResult, queryAgentReach } from './reach/query.ts';
export { type AgentReachCommand, type AgentReachQueryInput, planAgentReachQuery } from './reach/query-plan.ts';
