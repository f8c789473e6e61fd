/*
 * Builds the page's list of labelled affiliations from two kinds of markup: numbered lists inside
 * containers and single elements with a numbered id. Both feed one map keyed by the normalized
 * label, lists first, so a label that is already taken keeps its earlier name.
 */
import type { ArticleAffiliation } from '../../../../contracts/research.ts';
import { attributeValue, compact } from '../markup-text.ts';
import type { Markup, Tag } from '../tag-scanner.ts';
import { identifierLabel } from './identifiers.ts';

const CONTAINER_TAGS = ['address', 'div', 'ol', 'ul', 'p', 'section'];
const CONTAINER_WORDS = /affiliat|institution|address/i;
/**
 * "(1. Dept A, City；2. Dept B)" yields 1 with "Dept A, City" and 2 with "Dept B", as a semicolon
 * ends a name only before another number.
 */
const NUMBERED_ITEM = /(?:^|[(（;；])\s*(\d{1,3})\s*[.．、)]\s*(.+?)(?=[;；]\s*\d{1,3}\s*[.．、)]|[)）]|$)/g;
const MAX_CONTAINER_CHARS = 12_000;
const MAX_NAME_CHARS = 1_500;

function isContainer({ name, attributes }: Tag): boolean {
  if (!CONTAINER_TAGS.includes(name) || !CONTAINER_WORDS.test(attributes)) return false;
  return ['class', 'id'].some((key) => CONTAINER_WORDS.test(attributeValue(attributes, key)));
}

function labelInId({ attributes }: Tag): string {
  if (!/aff/i.test(attributes)) return '';
  return /^aff(?:iliation)?[-_]?(\d{1,3})$/i.exec(attributeValue(attributes, 'id'))?.[1] ?? '';
}

/** The list "(1. …；2. …)" below a paper's authors, or elements with ids such as "aff1". */
export function numberedAffiliations(page: Markup): ArticleAffiliation[] {
  const byId = new Map<string, ArticleAffiliation>();
  const add = (label: string, written: string) => {
    const id = identifierLabel(label);
    if (!id || byId.has(id)) return;
    // The lookbehind lets a match begin only at the start of a closing run, which avoids
    // rescanning long runs of blanks.
    const name = compact(written.replace(/^[\s(（]+|(?<![\s)）])[\s)）]+$/g, ''), MAX_NAME_CHARS);
    if (name) byId.set(id, { id, label, name });
  };
  for (const { content } of page.elements(isContainer, CONTAINER_TAGS)) {
    for (const [, label = '', name = ''] of compact(content, MAX_CONTAINER_CHARS).matchAll(NUMBERED_ITEM))
      add(label, name);
  }
  for (const { tag, content } of page.elements((tag) => labelInId(tag) !== '')) {
    add(labelInId(tag), compact(content, MAX_NAME_CHARS));
  }
  return [...byId.values()];
}
