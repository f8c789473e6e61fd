/*
 * Works out the region, endpoints and credentials for the Bedrock clients from a base URL and a
 * JSON secret. The region may be read from an AWS host name in the URL. With a secret, the region
 * must come from the secret or the URL; without one, the environment and then a fixed default are
 * also tried.
 */
import { normalizeProviderBaseUrl } from '../../../contracts/providers.ts';
import { isRecord, parseJson, trimmedText } from '../../../contracts/values.ts';

const REGION = '[a-z]{2}(?:-gov)?-[a-z]+-\\d';
const REGION_CODE = new RegExp(`^${REGION}$`, 'i');
/**
 * No case flag is needed because URL parsing has already put the host name in lower case.
 */
const REGION_IN_HOST = new RegExp(`bedrock(?:-runtime)?[.-](${REGION})\\.amazonaws\\.com$`);
const AWS_HOST = /(?:^|\.)amazonaws\.com$/;

/** What is absent is left to the client's own defaults. */
export interface BedrockConnection {
  region: string;
  runtimeEndpoint?: string;
  controlEndpoint?: string;
  credentials?: { accessKeyId: string; secretAccessKey: string; sessionToken?: string };
}

/** At AWS the runtime and the control plane are sibling hosts; a private gateway serves the runtime only. */
function endpointFromBase(base: string, runtime: boolean): string | undefined {
  if (!base) return undefined;
  if (!URL.canParse(base)) throw new Error('AWS Bedrock Base URL 无效。');
  const url = new URL(base);
  // For a host outside AWS the address is passed on as written, and the control plane gets no
  // endpoint.
  if (!AWS_HOST.test(url.hostname)) return runtime ? base : undefined;
  // Either sibling may be given: a "bedrock." prefix becomes "bedrock-runtime." for the runtime,
  // and the reverse for the control plane. Other AWS host names stay as they are.
  url.hostname = url.hostname.replace(/^bedrock(?:-runtime)?\./, runtime ? 'bedrock-runtime.' : 'bedrock.');
  return url.href.replace(/\/$/, '');
}

function regionFromEndpoint(base: string): string | undefined {
  return URL.canParse(base) ? REGION_IN_HOST.exec(new URL(base).hostname)?.[1] : undefined;
}

/** No message repeats any part of the secret. */
function readSecret(secret: string, addressRegion = ''): Pick<BedrockConnection, 'region' | 'credentials'> {
  const fields = parseJson(secret);
  if (fields === undefined)
    throw new Error('AWS Bedrock 凭证必须是 JSON，且包含 accessKeyId、secretAccessKey 与 region。');
  if (!isRecord(fields)) throw new Error('AWS Bedrock 凭证 JSON 格式无效。');
  const accessKeyId = trimmedText(fields.accessKeyId);
  const secretAccessKey = trimmedText(fields.secretAccessKey);
  const sessionToken = trimmedText(fields.sessionToken);
  // A region in the secret wins over the address. A blank one does not fall back to it but fails
  // the check below.
  const region = typeof fields.region === 'string' ? fields.region.trim() : addressRegion;
  if (!accessKeyId || !secretAccessKey || !REGION_CODE.test(region))
    throw new Error('AWS Bedrock 凭证缺少有效的 accessKeyId、secretAccessKey 或 region。');
  return { region, credentials: { accessKeyId, secretAccessKey, ...(sessionToken && { sessionToken }) } };
}

export function parseBedrockConnection(baseUrl: string, secret = '', env = process.env): BedrockConnection {
  const base = normalizeProviderBaseUrl(baseUrl);
  const addressRegion = regionFromEndpoint(base);
  const access = secret.trim()
    ? readSecret(secret, addressRegion)
    : { region: addressRegion || env.AWS_REGION || env.AWS_DEFAULT_REGION || 'us-east-1' };
  return { ...access, runtimeEndpoint: endpointFromBase(base, true), controlEndpoint: endpointFromBase(base, false) };
}
