/*
 * Normalizes a profile name: blank input becomes GENERAL_PROFILE, a former name becomes its
 * present one, and other text is kept, trimmed.
 */
import { GENERAL_PROFILE } from '../../../contracts/settings.ts';
import { trimmedText } from '../../../contracts/values.ts';

const MAX_PROFILE_LENGTH = 80;

const FORMER_NAMES = new Map([
  ['通用', GENERAL_PROFILE],
  ['农业科研', '农业综合'],
  ['农业地理信息', '农业遥感与空间分析'],
]);

export function normalizeProfessionalProfile(value: unknown): string {
  const profile = trimmedText(value, MAX_PROFILE_LENGTH) || GENERAL_PROFILE;
  return FORMER_NAMES.get(profile) ?? profile;
}
