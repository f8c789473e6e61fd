// The feed is a plain HTTPS folder. `<channel>.yml` in it describes the newest release:
// `version`, `path` (the installer, relative to the feed), `sha512` (Base64), and optionally `releaseDate`,
// `releaseName` and `releaseNotes`.

import type { IncomingMessage } from 'node:http';
import { get } from 'node:https';
import { parse } from 'yaml';
import { asRecord, asText, trimmedText } from '../../../contracts/values.ts';
import { demand } from '../demand.ts';
import type { UpdateConfiguration } from './update-configuration.ts';

const SILENCE_MS = 30_000;
/**
 * Redirects, not requests: with five allowed, a sixth redirect in a row fails.
 */
const MAX_REDIRECTS = 5;
const MAX_METADATA_BYTES = 1024 * 1024;
const MAX_NOTES_LENGTH = 4_000;
/**
 * Groups 1 to 3 are the numbers and group 4 is the pre-release suffix, such as `-beta.1`. Build
 * metadata after `+` is accepted but not captured, so it plays no part in comparisons.
 */
const VERSION = /^(\d+)\.(\d+)\.(\d+)(-[\w.-]+)?(?:\+[\w.-]+)?$/;

export interface Release {
  version: string;
  installerUrl: URL;
  sha512: string;
  releaseDate?: string;
  releaseName?: string;
  releaseNotes?: string;
}

/**
 * Takes plain text or a list of entries with `version` and `note`. Entries are joined by a blank
 * line, and the result is cut to 4,000 characters; nothing left gives undefined.
 */
export function normalizeReleaseNotes(notes: unknown): string | undefined {
  const items = Array.isArray(notes)
    ? notes.map(asRecord).map(({ version, note }) => `${asText(version)}\n${asText(note)}`.trim())
    : [trimmedText(notes)];
  return items.filter(Boolean).join('\n\n').slice(0, MAX_NOTES_LENGTH) || undefined;
}

/** A pre-release is never an update, and neither is an older version. */
export function isUpdateFor(currentVersion: string, version: string): boolean {
  const [offered, current] = [VERSION.exec(version), VERSION.exec(currentVersion)];
  if (!offered || !current || offered[4]) return false;
  // The first difference that isn't zero decides. For 1.10.0 over 1.9.3 the differences are 0, 1
  // and -3, so 1 is found and it is an update.
  const difference = [1, 2, 3].map((part) => Number(offered[part]) - Number(current[part])).find(Boolean);
  // With equal numbers only a current pre-release is updated: 1.2.0 replaces 1.2.0-beta, but not
  // 1.2.0.
  return difference ? difference > 0 : Boolean(current[4]);
}

/**
 * Follows redirects by calling itself, so the HTTPS demand applies to each hop and not just to the
 * first address.
 */
export async function openDownload(url: URL, redirectsLeft = MAX_REDIRECTS): Promise<IncomingMessage> {
  demand(url.protocol === 'https:', '更新文件必须通过 HTTPS 获取。');
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const request = get(url, { timeout: SILENCE_MS }, resolve).on('error', reject);
    // Node only reports the timeout and leaves the request open. Destroying it raises the `error`
    // that rejects the promise.
    request.on('timeout', () => request.destroy(new Error('更新源长时间没有响应。')));
  });
  const { statusCode, headers } = response;
  if (statusCode === 200) return response;
  // The body of a redirect or an error is never read, so its connection is released here.
  response.destroy();
  demand(headers.location && redirectsLeft > 0, `更新源返回 HTTP ${statusCode}。`);
  return openDownload(new URL(headers.location, url), redirectsLeft - 1);
}

async function readMetadata(url: URL): Promise<unknown> {
  let bytes = Buffer.alloc(0);
  for await (const chunk of await openDownload(url)) {
    bytes = Buffer.concat([bytes, chunk]);
    // Checked after each chunk, so an endless reply is dropped soon after it passes 1 MiB.
    demand(bytes.length <= MAX_METADATA_BYTES, '更新源的发布信息过大。');
  }
  return parse(bytes.toString());
}

export async function fetchRelease({ url, channel }: UpdateConfiguration): Promise<Release> {
  const metadataUrl = new URL(url);
  // Drops one trailing slash before adding the file name: `/win/` and `/win` both give
  // `/win/latest.yml` for the channel `latest`.
  metadataUrl.pathname = `${metadataUrl.pathname.replace(/\/$/, '')}/${encodeURIComponent(channel)}.yml`;
  const given = asRecord(await readMetadata(metadataUrl));
  const [version, path, sha512] = [trimmedText(given.version), trimmedText(given.path), trimmedText(given.sha512)];
  demand(VERSION.test(version) && path && sha512, '更新源的发布信息不完整。');
  // A relative `path` resolves against the metadata file's address, and so lands in the same
  // folder.
  return {
    version,
    installerUrl: new URL(path, metadataUrl),
    sha512,
    releaseDate: trimmedText(given.releaseDate) || undefined,
    releaseName: trimmedText(given.releaseName) || undefined,
    releaseNotes: normalizeReleaseNotes(given.releaseNotes),
  };
}
