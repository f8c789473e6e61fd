const TRACKING_PARAMETER = /^(utm_|fbclid|gclid|mc_)/i;

export function isWebUrl({ protocol }: URL): boolean {
  return protocol === 'http:' || protocol === 'https:';
}

/** An http or https address without its fragment and tracking parameters; nothing for any other text. */
export function normalizedUrl(value: string): string | undefined {
  const url = URL.canParse(value) ? new URL(value) : undefined;
  if (!url || !isWebUrl(url)) return undefined;
  url.hash = '';
  const tracking = [...url.searchParams.keys()].filter((name) => TRACKING_PARAMETER.test(name));
  for (const name of tracking) url.searchParams.delete(name);
  return url.href;
}

export type QueryParameters = Record<string, string | number | undefined>;

/** A parameter without a value is left out. */
export function withParameters(address: string, parameters: QueryParameters): URL {
  const url = new URL(address);
  for (const [name, value] of Object.entries(parameters)) {
    if (value !== undefined && value !== '') url.searchParams.set(name, String(value));
  }
  return url;
}

export function domainOf(value: string): string {
  return URL.canParse(value) ? new URL(value).hostname.toLowerCase().replace(/^www\./, '') : '';
}

/** The domain itself or a subdomain of it: sun.org is not within un.org. */
export function isWithinDomain(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`);
}
