// The guard that keeps the agent's requests away from this machine and its private networks.

import { lookup } from 'node:dns/promises';
import { isIPv4 } from 'node:net';
import { isWebUrl } from './addresses.ts';

/** All addresses of a host name, IPv4 and IPv6. */
export type HostLookup = (host: string) => Promise<string[]>;

export interface NetworkOptions {
  lookup?: HostLookup;
  /** Leaves only the test of the scheme. */
  allowPrivateNetwork?: boolean;
}

/** The page reader and the browser draw the line a little differently and refuse in their own words. */
export interface NetworkPolicy {
  isPrivate: (address: string) => boolean;
  refusals: { scheme: string; privateHost: string; privateTarget: string };
}

const systemLookup: HostLookup = async (host) => (await lookup(host, { all: true })).map(({ address }) => address);

/** The first two numbers of an IPv4 address, also of one that is mapped into IPv6. */
function leadingNumbers(address: string): number[] {
  const dotted = address.replace(/^::ffff:/, '');
  return isIPv4(dotted) ? dotted.split('.', 2).map(Number) : [];
}

/** Loopback, unspecified, link-local and private blocks. 198.18.0.0/15 is none: local proxies answer with it. */
export function isLocalAddress(address: string): boolean {
  if (address === '::1' || address === '::' || /^(fe80:|f[cd].*:)/.test(address)) return true;
  const [first, second = 0] = leadingNumbers(address);
  if (first === 0 || first === 10 || first === 127) return true;
  return (
    (first === 169 && second === 254) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168)
  );
}

/** Also the shared address space, multicast and the reserved block. */
function privateAddress(text: string): boolean {
  const address = text.toLowerCase().replace(/%.*/s, '');
  const [first = 0, second = 0] = leadingNumbers(address);
  const isShared = first === 100 && second >= 64 && second <= 127;
  return address === '0:0:0:0:0:0:0:1' || isLocalAddress(address) || isShared || first >= 224;
}

const READER_POLICY: NetworkPolicy = {
  isPrivate: privateAddress,
  refusals: {
    scheme: '仅允许读取 HTTP/HTTPS 网址。',
    privateHost: '不允许读取本机或私有网络地址。',
    privateTarget: '目标域名解析到私有或不可用网络地址。',
  },
};

export async function assertPublicUrl(
  value: string,
  { lookup = systemLookup, allowPrivateNetwork }: NetworkOptions = {},
  { isPrivate, refusals } = READER_POLICY,
): Promise<URL> {
  const url = new URL(value);
  if (!isWebUrl(url)) throw new Error(refusals.scheme);
  if (allowPrivateNetwork) return url;
  const host = url.hostname;
  if (/(^localhost|\.localhost|\.local)\.?$/.test(host) || isPrivate(host)) throw new Error(refusals.privateHost);
  if (isIPv4(host)) return url;
  // An IPv6 literal keeps its brackets, which no resolver knows. Without them [::ffff:7f00:1] would pass.
  const addresses = await lookup(host);
  // A proxy's resolver answers for any name at all, while the client would connect to the literal itself.
  if (host.startsWith('[') || addresses.length === 0 || addresses.some(isPrivate))
    throw new Error(refusals.privateTarget);
  return url;
}
