/*
 * Turns the YAML text of an update configuration into a checked value, or throws at the first rule
 * it breaks. The address must be HTTPS without credentials or fragment, and at least one publisher
 * must remain after clean-up; only the channel has a default.
 */
import { parse } from 'yaml';
import { distinct, isRecord, trimmedText } from '../../../contracts/values.ts';
import { demand } from '../demand.ts';

export const DEFAULT_CHANNEL = 'latest';
const MAX_PUBLISHERS = 8;
const MAX_CHANNEL_LENGTH = 40;

export interface UpdateConfiguration {
  url: string;
  origin: string;
  channel: string;
  /** Who may sign releases; at least one. */
  publisherNames: string[];
}

/**
 * Accepts a single name or a list, since `flat` makes both an array. Blank entries go before the
 * cut to eight, so they take no place.
 */
export function asPublisherNames(value: unknown): string[] {
  const names = [value].flat().map((name) => trimmedText(name));
  return distinct(names.filter(Boolean)).slice(0, MAX_PUBLISHERS);
}

export function parseUpdateConfiguration(text: string): UpdateConfiguration {
  const given: unknown = parse(text);
  demand(isRecord(given), '更新配置格式无效。');
  demand(given.provider === 'generic', '当前仅允许受控的 HTTPS 通用更新源。');
  demand(typeof given.url === 'string', '更新配置缺少 URL。');
  const { href, origin, protocol, username, password, hash } = new URL(given.url);
  demand(protocol === 'https:' && !username && !password && !hash, '更新源必须是无内嵌凭据的 HTTPS 地址。');
  const publisherNames = asPublisherNames(given.publisherName);
  demand(publisherNames.length > 0, '更新配置缺少代码签名发行者。');
  return {
    url: href,
    origin,
    channel: trimmedText(given.channel, MAX_CHANNEL_LENGTH) || DEFAULT_CHANNEL,
    publisherNames,
  };
}
