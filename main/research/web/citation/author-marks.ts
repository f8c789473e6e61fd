// Which author belongs to which affiliation, as the numbers behind the names say.

import type { ArticleAffiliation, AuthorDetail } from '../../../../contracts/research.ts';
import { distinct } from '../../../../contracts/values.ts';
import { attributeValue, compact } from '../markup-text.ts';
import { Markup, named, rawAttributes, type Tag } from '../tag-scanner.ts';
import { authorKey } from '../../text-keys.ts';
import { identifierLabel } from './identifiers.ts';

const BLOCK_TAGS = ['p', 'div', 'ol', 'ul', 'section'];
/** The semicolon that ends a character reference separates nobody. */
const AUTHOR_SEPARATOR = /(?:[，；]|;(?<!&#?\w{1,8};))(?=\s*[<\p{L}])/u;
const TRAILING_NUMBERS = /^(.{1,100}?)(\d{1,3}(?:[,，]\d{1,3})*)$/;
const MAX_SEGMENT_CHARS = 500;
const MAX_NAME_CHARS = 300;
const MAX_LABELS_CHARS = 120;

function isAuthorBlock({ name, attributes }: Tag): boolean {
  // A cheap look at the raw attributes spares tags without these words the parsing below. A match
  // here may still lie in an unrelated attribute.
  if (!BLOCK_TAGS.includes(name) || !/data-target|author|contrib/i.test(attributes)) return false;
  return rawAttributes(attributes).has('data-target') || /author|contrib/i.test(attributeValue(attributes, 'class'));
}

/**
 * Gives the name and its labels: the text before the first superscript and that superscript's
 * content, or else the numbers at the end, so "Li Xin1,2" gives "Li Xin" and "1,2". Without either
 * the result is empty, and readSegment drops the segment.
 */
function nameAndLabels(segment: string): (string | undefined)[] {
  const superscript = new Markup(segment).first(named('sup'));
  if (superscript) return [segment.slice(0, superscript.tag.start), superscript.content];
  return TRAILING_NUMBERS.exec(compact(segment, MAX_SEGMENT_CHARS).trimEnd())?.slice(1) ?? [];
}

/** The entries of the block that names most of the authors; none when no block names any. */
export function explicitAuthorMappings(
  page: Markup,
  authors: string[],
  affiliations: ArticleAffiliation[],
): AuthorDetail[] {
  // Reversed so that the first spelling wins when two authors share a key.
  const authorsByKey = new Map(authors.toReversed().map((author) => [authorKey(author), author]));
  const namesById = new Map(affiliations.map(({ id, name }) => [id, name]));

  function readSegment(segment: string): AuthorDetail[] {
    const [writtenName, labels] = nameAndLabels(segment);
    const name = compact(writtenName, MAX_NAME_CHARS);
    // Marks that name no affiliation, such as the star in "1,2*", fall out here or in the lookup
    // below.
    const ids = (compact(labels, MAX_LABELS_CHARS).match(/[\w-]+/g) ?? []).map(identifierLabel);
    const affiliationIds = distinct(ids.filter((id) => namesById.has(id)));
    if (!name || affiliationIds.length === 0) return [];
    const names = affiliationIds.flatMap((id) => namesById.get(id) ?? []);
    return [{ name: authorsByKey.get(authorKey(name)) ?? name, affiliationIds, affiliations: names }];
  }

  let best = { score: 0, entries: [] as AuthorDetail[] };
  for (const { content } of page.elements(isAuthorBlock, BLOCK_TAGS)) {
    // A full-width comma between labels splits nothing, since a letter or a tag has to follow:
    // "李明1，2，王芳3" becomes "李明1，2" and "王芳3".
    const entries = content.split(AUTHOR_SEPARATOR).flatMap(readSegment);
    const score = entries.filter(({ name }) => authorsByKey.has(authorKey(name))).length;
    // At equal scores the block with more entries wins, and a full tie keeps the earlier one. A
    // block without known authors can lead for a while, which is why the score is tested again at
    // the end.
    if (score > best.score || (score === best.score && entries.length > best.entries.length)) best = { score, entries };
  }
  return best.score > 0 ? best.entries : [];
}
