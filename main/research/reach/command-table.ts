// The only commands that the bridge ever runs for a query. All of them only read.

import type { AgentReachChannel } from '../../../contracts/agent-reach.ts';
import { nothingDoneError } from '../../../contracts/errors.ts';
import { bilibiliTarget, githubRepo, xiaohongshuTarget, youtubeTarget } from './targets.ts';

type CommandLine = (target: string, limit: string) => [executable: string, ...args: string[]];

interface CommandRow {
  channel: AgentReachChannel;
  backend: string;
  /** The reported name may go on, as with a version. */
  isPrefix?: boolean;
  requireEnvironment?: (env: NodeJS.ProcessEnv) => void;
  search: CommandLine;
  read?: CommandLine;
}

const REPOSITORY_FIELDS = 'name,description,url,homepageUrl,updatedAt,stargazerCount';
/** The whole record of one captioned video would exceed the output cap. */
const VIDEO_FIELDS = '%(.{id,title,channel,upload_date,duration,view_count,webpage_url,description})j';

function openCli(channel: AgentReachChannel, readAction: string, subject = (target: string) => target): CommandRow {
  return {
    channel,
    backend: 'OpenCLI',
    search: (target) => ['opencli', channel, 'search', target, '-f', 'yaml'],
    read: (target) => ['opencli', channel, readAction, subject(target), '-f', 'yaml'],
  };
}

export const COMMAND_TABLE: CommandRow[] = [
  {
    channel: 'github',
    backend: 'gh CLI',
    search: (target, limit) => ['gh', 'search', 'repos', target, '--limit', limit],
    read: (target) => ['gh', 'repo', 'view', githubRepo(target), '--json', REPOSITORY_FIELDS],
  },
  {
    channel: 'youtube',
    backend: 'yt-dlp',
    search: (target, limit) => ['yt-dlp', '--print', VIDEO_FIELDS, `ytsearch${limit}:${target}`],
    read: (target) => ['yt-dlp', '--print', VIDEO_FIELDS, youtubeTarget(target)],
  },
  {
    channel: 'bilibili',
    backend: 'bili-cli',
    search: (target, limit) => ['bili', 'search', target, '--type', 'video', '-n', limit],
    read: (target) => ['bili', 'video', bilibiliTarget(target)],
  },
  openCli('bilibili', 'video', bilibiliTarget),
  openCli('twitter', 'tweet'),
  {
    channel: 'twitter',
    backend: 'twitter-cli',
    requireEnvironment(env) {
      if (env.TWITTER_AUTH_TOKEN && env.TWITTER_CT0) return;
      throw nothingDoneError(
        'twitter-cli 需要当前进程显式提供 TWITTER_AUTH_TOKEN 和 TWITTER_CT0；Agent Reach 的体检不会导出凭据。',
      );
    },
    search: (target, limit) => ['twitter', 'search', target, '-n', limit],
    read: (target) => ['twitter', 'tweet', target],
  },
  openCli('reddit', 'read'),
  {
    channel: 'reddit',
    backend: 'rdt-cli',
    search: (target, limit) => ['rdt', 'search', target, '--limit', limit],
    read: (target) => ['rdt', 'read', target],
  },
  openCli('facebook', 'profile'),
  openCli('instagram', 'user'),
  openCli('xiaohongshu', 'note', xiaohongshuTarget),
  {
    channel: 'xiaohongshu',
    backend: 'xiaohongshu-mcp',
    search: (target) => ['mcporter', 'call', 'xiaohongshu.search_feeds', `keyword=${target}`, '--timeout', '120000'],
    read() {
      throw new Error('小红书 MCP 笔记详情需要搜索结果中的 feed_id 与 xsec_token；请通过 Quillfen 的 MCP 连接调用。');
    },
  },
  {
    channel: 'xiaohongshu',
    backend: 'xhs-cli',
    isPrefix: true,
    search: (target) => ['xhs', 'search', target],
    read: (target) => ['xhs', 'read', xiaohongshuTarget(target)],
  },
  {
    channel: 'exa_search',
    backend: 'Exa via mcporter',
    search: (target, limit) => ['mcporter', 'call', 'exa.web_search_exa', `query=${target}`, `numResults=${limit}`],
  },
  {
    channel: 'linkedin',
    backend: 'mcp-server-linkedin',
    search: (target) => ['mcporter', 'call', 'linkedin.search_people', `keywords=${target}`],
  },
  openCli('xueqiu', 'stock'),
];
