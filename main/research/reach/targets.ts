// What may be handed to a backend program as the subject of a query.

import { isIPv4 } from 'node:net';
import { asText } from '../../../contracts/values.ts';
import { isWebUrl, isWithinDomain } from '../web/addresses.ts';

const MAX_TARGET_CHARS = 1_000;
const LOCAL_DOMAINS = ['localhost', 'local', 'internal'];

/** Never begins with "-", so no program reads it as an option. */
export function textTarget(value: unknown): string {
  const target = asText(value).normalize('NFKC').trim();
  if (!target || target.length > MAX_TARGET_CHARS || /^-|[\u0000-\u001f\u007f]/.test(target)) {
    throw new Error('Agent Reach 查询内容无效或过长。');
  }
  return target;
}

function publicUrl(value: string, hosts: string[]): URL {
  if (!URL.canParse(value)) throw new Error('需要完整的公开 HTTP/HTTPS URL。');
  const url = new URL(value);
  const isOn = (domain: string) => isWithinDomain(url.hostname, domain);
  const isPlain = isWebUrl(url) && !url.username && !url.password && !url.port;
  if (!isPlain || isIPv4(url.hostname) || LOCAL_DOMAINS.some(isOn)) {
    throw new Error('只允许不含凭据的公开 HTTP/HTTPS URL。');
  }
  if (!hosts.some(isOn)) throw new Error('URL 与所选渠道不匹配。');
  return url;
}

export function githubRepo(value: string): string {
  const repo = value.startsWith('https://') ? publicUrl(value, ['github.com']).pathname.replace(/^\/|\/$/g, '') : value;
  // No owner begins with "-", and an address could otherwise smuggle an option in.
  if (!/^(?!-)[\w.-]+\/[\w.-]+$/.test(repo)) throw new Error('GitHub 读取需要 owner/repo 或仓库主页 URL。');
  return repo;
}

export const youtubeTarget = (value: string) => publicUrl(value, ['youtube.com', 'youtu.be']).href;
export const xiaohongshuTarget = (value: string) => publicUrl(value, ['xiaohongshu.com', 'xhslink.com']).href;

export function bilibiliTarget(value: string): string {
  const id = value.startsWith('http')
    ? /BV[A-Za-z0-9]{10}/.exec(publicUrl(value, ['bilibili.com', 'b23.tv']).pathname)?.[0]
    : value;
  if (!id || !/^BV[A-Za-z0-9]{10}$/.test(id)) throw new Error('B站读取需要有效 BV 号或视频 URL。');
  return id;
}
