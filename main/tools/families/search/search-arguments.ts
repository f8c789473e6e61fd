import { RESEARCH_SORTS } from '../../../../contracts/research.ts';
import { asList, type JsonObject, oneOf, trimmedText } from '../../../../contracts/values.ts';
import { integerArgument } from '../../arguments.ts';

export const MAX_QUERY_CHARS = 500;
export const YEAR_BOUNDS = { minimum: 1900, maximum: 2100 };

export function boundedArgument(args: JsonObject, key: string, { minimum, maximum }: typeof YEAR_BOUNDS) {
  return integerArgument(args, key, minimum, maximum);
}

/** The trimmed texts of a list, without blank ones. Anything but a list gives none. */
export function textsIn(value: unknown): string[] {
  return asList(value).flatMap((item) => trimmedText(item) || []);
}

/** What the single and the batch search of the literature are both told. */
export function literatureOptions(args: JsonObject) {
  return {
    yearFrom: boundedArgument(args, 'yearFrom', YEAR_BOUNDS),
    yearTo: boundedArgument(args, 'yearTo', YEAR_BOUNDS),
    sort: oneOf(RESEARCH_SORTS, args.sort, 'relevance'),
    verifyOfficial: args.verifyOfficial !== false,
  };
}
