/*
 * Builds the local user's identity from two sources: a name typed here, or the record inside a
 * decrypted snapshot. Both paths derive the initials from the final, shortened name, so the two
 * cannot disagree. A typed name that comes out empty is an error, while a snapshot without one
 * gets a default, so that a restore does not fail over it.
 */
import { randomUUID } from 'node:crypto';
import { asRecord, asText, trimmedText } from '../../../contracts/values.ts';
import { type LocalIdentity, MAX_DISPLAY_NAME_LENGTH } from '../../../contracts/vault.ts';
import { collapseSpace, filledText, now, timeOr, withoutAbsent } from '../stored-values.ts';
import type { DecryptedChange } from './envelope.ts';

const MAX_AVATAR_LENGTH = 1_500_000;
/**
 * Anchored at both ends, so only an inline PNG, JPEG or WebP passes, and no address of an image
 * elsewhere.
 */
const AVATAR = /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z\d+/=]+$/;

/**
 * Two letters only if there are several words and each starts with a Latin letter: `ada lovelace`
 * gives `AL`, `李 明` gives `李`. Destructuring takes a whole code point, so a character outside the
 * basic plane is not split; a blank name gives an empty string.
 */
export function initials(name: string): string {
  const words = name.trim().split(/\s+/);
  const isLatin = words.length > 1 && words.every((word) => /^[A-Za-z]/.test(word));
  const firstCharacters = words.slice(0, isLatin ? 2 : 1).map(([first = '']) => first);
  return firstCharacters.join('').toUpperCase();
}

export function identityName(typed: unknown): Pick<LocalIdentity, 'displayName' | 'initials'> {
  const displayName = collapseSpace(asText(typed)).slice(0, MAX_DISPLAY_NAME_LENGTH);
  if (!displayName) throw new Error('请输入本地身份名称。');
  return { displayName, initials: initials(displayName) };
}

export function newIdentity(typedName: unknown): LocalIdentity {
  return { id: randomUUID(), ...identityName(typedName), createdAt: now() };
}

export function normalizedAvatarDataUrl(value: unknown): string | undefined {
  return typeof value === 'string' && value.length <= MAX_AVATAR_LENGTH && AVATAR.test(value) ? value : undefined;
}

/** The identity that a snapshot carries, completed from its change record. */
export function portableIdentity({ payload, identityId, createdAt }: DecryptedChange): LocalIdentity {
  const carried = asRecord(asRecord(payload).identity);
  const displayName = trimmedText(carried.displayName, MAX_DISPLAY_NAME_LENGTH) || 'Quillfen 用户';
  return withoutAbsent({
    id: filledText(carried.id) ?? identityId,
    displayName,
    initials: initials(displayName),
    createdAt: timeOr(carried.createdAt, createdAt),
    avatarDataUrl: normalizedAvatarDataUrl(carried.avatarDataUrl),
  });
}
