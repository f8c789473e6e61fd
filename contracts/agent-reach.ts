// What the outside tool Agent Reach reports about its channels.

export const agentReachChannels = [
  'web',
  'exa_search',
  'github',
  'youtube',
  'bilibili',
  'rss',
  'v2ex',
  'twitter',
  'reddit',
  'facebook',
  'instagram',
  'xiaohongshu',
  'linkedin',
  'boss',
  'xueqiu',
  'xiaoyuzhou',
] as const;
export type AgentReachChannel = (typeof agentReachChannels)[number];

/**
 * The status type of an entry is derived from this array, so a status added here widens the type
 * as well.
 */
export const AGENT_REACH_CHANNEL_STATUSES = ['ok', 'warn', 'off', 'error'] as const;

export interface AgentReachChannelEntry {
  status: (typeof AGENT_REACH_CHANNEL_STATUSES)[number];
  name: string;
  message: string;
  tier: number;
  backends: string[];
  activeBackend?: string;
}

export interface AgentReachStatus {
  installed: boolean;
  version?: string;
  checkedAt: string;
  /** Only the channels that the tool reported. */
  channels: Partial<Record<AgentReachChannel, AgentReachChannelEntry>>;
  error?: string;
}

/**
 * Only 'ok' counts, so a channel with 'warn' is not ready. Channels that the tool did not report
 * add nothing: web 'ok', rss 'ok' and github 'warn' give 2, and an empty record gives 0. Neither
 * `installed` nor `error` is consulted.
 */
export function readyChannelCount({ channels }: AgentReachStatus): number {
  return Object.values(channels).filter(({ status }) => status === 'ok').length;
}
