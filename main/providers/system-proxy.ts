/*
 * Finds the proxy for one URL. Bypass rules are checked first, then the environment, and the
 * platform's settings command runs only when the environment names no proxy. One reader per
 * platform turns the command's text into the same settings shape, so the final choice needs no
 * platform knowledge. A lookup that fails ends as "no proxy", not as an error.
 */
import { execFile } from 'node:child_process';
import { BlockList, isIP } from 'node:net';

interface ProxySettings {
  http?: string;
  https?: string;
  /** Hosts that are reached directly. */
  bypass: string[];
}

interface SettingsSource {
  command: [string, ...string[]];
  /**
   * Undefined where the desktop has no manual proxy switched on. The macOS reader has no such
   * case: it leaves both schemes undefined instead.
   */
  read(output: string): ProxySettings | undefined;
}

export interface ProxyLookup {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  /** The output of a command; empty when it can't be run. */
  run?: (command: SettingsSource['command']) => Promise<string>;
}

const LOOKUP_TIMEOUT_MS = 3_000;
const LOOPBACK = ['localhost', '127.0.0.0/8', '::1'];

/**
 * A missing, non-numeric or zero port counts as no proxy at all, so a host left over beside port 0
 * is ignored.
 */
const hostAndPort = (host?: string, port?: string) => (host && Number(port) ? `${host}:${port}` : undefined);

const windows: SettingsSource = {
  command: ['reg.exe', 'query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'],
  read(output) {
    // The gap before the value takes blanks and tabs only: a general whitespace match would run
    // past an empty value and return the next line.
    const value = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+[ \\t]+(.*)$`, 'm').exec(output)?.[1]?.trim();
    if (value('ProxyEnable') !== '0x1') return undefined;
    const server = value('ProxyServer') ?? '';
    // The value is either one address for both schemes, "proxy:8080", or a list such as
    // "http=a:1;https=b:2". In a list, a scheme that is not named gets no proxy.
    const serverFor = (scheme: string) =>
      server.includes('=') ? new RegExp(`(?:^|;)${scheme}=([^;]+)`).exec(server)?.[1] : server;
    return { http: serverFor('http'), https: serverFor('https'), bypass: value('ProxyOverride')?.split(';') ?? [] };
  },
};

const macOS: SettingsSource = {
  command: ['/usr/sbin/scutil', '--proxy'],
  read(output) {
    const value = (name: string) => new RegExp(`^\\s*${name} : (\\S+)`, 'm').exec(output)?.[1];
    const serverFor = (scheme: string) =>
      value(`${scheme}Enable`) === '1' ? hostAndPort(value(`${scheme}Proxy`), value(`${scheme}Port`)) : undefined;
    const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(output)?.[1] ?? '';
    // Entries look like "0 : *.local"; the lookbehind takes the word after the index and leaves
    // the index out.
    return { http: serverFor('HTTP'), https: serverFor('HTTPS'), bypass: exceptions.match(/(?<=\d : )\S+/g) ?? [] };
  },
};

const gnome: SettingsSource = {
  command: ['gsettings', 'list-recursively', 'org.gnome.system.proxy'],
  read(output) {
    // The key carries its own separator: " mode" reads the base schema, ".http host" a child
    // schema. Quotes, brackets and blanks are stripped, so "['localhost', '::1']" becomes
    // "localhost,::1", ready for splitting.
    const value = (key: string) =>
      new RegExp(`^org\\.gnome\\.system\\.proxy${key} (.*)$`, 'm').exec(output)?.[1]?.replace(/['[\] ]/g, '');
    if (value(' mode') !== 'manual') return undefined;
    const serverFor = (scheme: string) => hostAndPort(value(`.${scheme} host`), value(`.${scheme} port`));
    const http = serverFor('http');
    return { http, https: serverFor('https') ?? http, bypass: value(' ignore-hosts')?.split(',') ?? [] };
  },
};

const SOURCES: Partial<Record<NodeJS.Platform, SettingsSource>> = { win32: windows, darwin: macOS, linux: gnome };

/**
 * Resolves even when the command is missing, fails or times out: the readers find no proxy in
 * empty output.
 */
function commandOutput([file, ...args]: SettingsSource['command']): Promise<string> {
  return new Promise((resolve) => {
    execFile(file, args, { timeout: LOOKUP_TIMEOUT_MS, windowsHide: true }, (error, out) => resolve(error ? '' : out));
  });
}

function inSubnet(host: string, network: string, bits: number): boolean {
  const version = isIP(host);
  // The range is tested in negated form so that NaN, from a prefix that is no number, fails too.
  // It has to come first, because addSubnet throws on a bad prefix or address.
  if (!version || version !== isIP(network) || !(bits >= 0 && bits <= (version === 4 ? 32 : 128))) return false;
  const family = version === 4 ? 'ipv4' : 'ipv6';
  const subnet = new BlockList();
  subnet.addSubnet(network, bits, family);
  return subnet.check(host, family);
}

/** A rule is a domain with its subdomains, a wildcard pattern or a subnet; the first two may name a port. */
function bypassRuleCovers(url: URL, rule: string): boolean {
  // The hostname of an IPv6 URL keeps its brackets, which isIP would not accept.
  const host = url.hostname.replace(/^\[|\]$/g, '');
  const [network = '', bits] = rule.split('/');
  if (bits !== undefined) return inSubnet(host, network, Number.parseInt(bits, 10));
  if (isIP(rule)) return host === rule;
  if (rule === '<local>') return !/[.:]/.test(host);
  // A leading "*." or "." is dropped, so "*.example.com:8080" gives the name "example.com" and the
  // port "8080", and covers the bare domain as well.
  const [, name = '', port] = /^(?:\*?\.)?\[?(.*?)\]?(?::(\d+))?$/.exec(rule) ?? [];
  // url.port is empty for a scheme's default port, so 443 or 80 stands in before the comparison.
  if (!name || (port && port !== (url.port || (url.protocol === 'https:' ? '443' : '80')))) return false;
  const pattern = name.replace(/[^\w*]/g, '\\$&').replace(/\*+/g, '.*');
  return new RegExp(`(?:^|\\.)${pattern}$`, 'i').test(host);
}

/** The proxy that the environment, else the desktop's settings, name for this address. */
export async function systemProxyFor(url: URL, lookup: ProxyLookup = {}): Promise<string | undefined> {
  const { env = process.env, platform = process.platform, run = commandOutput } = lookup;
  // The lower-case name wins over the upper-case one, and a blank value counts as unset.
  const variable = (name: string) => env[name]?.trim() || env[name.toUpperCase()]?.trim();
  const bypassed = (rules: string[]) => rules.some((rule) => bypassRuleCovers(url, rule.trim()));
  // These rules come before any proxy is looked up, so they also overrule one from the desktop
  // settings.
  if (bypassed([...LOOPBACK, ...(variable('no_proxy')?.split(/[,\s]+/) ?? [])])) return undefined;

  const scheme = url.protocol === 'https:' ? 'https' : 'http';
  let proxy = variable(`${scheme}_proxy`) || variable('all_proxy') || variable('http_proxy');
  const source = SOURCES[platform];
  if (!proxy && source) {
    const settings = source.read(await run(source.command));
    // The desktop's own exceptions apply only to the desktop's proxy, not to one from the
    // environment.
    if (settings && !bypassed(settings.bypass)) proxy = settings[scheme];
  }
  if (!proxy) return undefined;
  return proxy.includes('://') ? proxy : `http://${proxy}`;
}
