// Records as text for reference managers.

import type { ReferenceFormat, ResearchRecord } from '../../../contracts/research.ts';
import { sourceLabel } from '../../../contracts/research-sources.ts';
import { singleSpaced } from '../single-spaced.ts';
import { authorKey } from '../text-keys.ts';

/** A field without a value is left out. */
type Field = [name: string, value: string | number | undefined];

/**
 * These three can't be escaped with a backslash alone: in LaTeX a doubled backslash breaks the
 * line, and the other two would become accents.
 */
const LATEX_COMMANDS: Record<string, string> = {
  '\\': String.raw`\textbackslash{}`,
  '~': String.raw`\textasciitilde{}`,
  '^': String.raw`\textasciicircum{}`,
};

/**
 * Drops only undefined; an empty string stays as an empty field.
 */
function present(fields: Field[]): Field[] {
  return fields.filter(([, value]) => value !== undefined);
}

/** A line break would begin a new field. */
function risValue(value: Field[1]): string {
  // A CRLF pair is matched as one break and gives one space, not two.
  return String(value)
    .replace(/\r\n?|\n/g, ' ')
    .trim();
}

/**
 * TY has to open an entry and ER to close it. Each author gets an AU line of its own.
 */
function risEntry(record: ResearchRecord): string {
  const fields = present([
    ['TY', 'JOUR'],
    ['TI', record.title],
    ...record.authors.map((author): Field => ['AU', author]),
    ['PY', record.year],
    ['DA', record.publishedAt],
    ['JO', record.journal],
    ['DO', record.doi],
    ['AN', record.pmid && `PMID:${record.pmid}`],
    ['AB', record.abstract],
    ['UR', record.url],
    ['DB', record.sources.map(sourceLabel).join('; ')],
  ]);
  return [...fields.map(([tag, value]) => `${tag}  - ${risValue(value)}`), 'ER  -'].join('\r\n');
}

function bibValue(text: string): string {
  // Braces are removed first, because the commands put in afterwards bring their own. One pass
  // replaces all marks, so an added backslash is not escaped again: "{50%}" becomes "50\%".
  return singleSpaced(text.replace(/[{}]/g, '')).replace(/[\\&%$#_~^]/g, (mark) => LATEX_COMMANDS[mark] ?? `\\${mark}`);
}

/** "and" separates authors, unless the name is braced. */
function bibAuthor(name: string): string {
  // The outer braces are added after bibValue, which would strip them.
  return /(?:^|\s)and(?:\s|$)/i.test(name) ? `{${bibValue(name)}}` : bibValue(name);
}

/** Styles print DOIs and links verbatim, so only a brace, which could end the field, is encoded. */
function bibAddress(address: string | undefined): string | undefined {
  return address?.replace(/[{}]/g, encodeURIComponent);
}

/**
 * The position in the export tells apart works of the same author and year. "Müller, Anna", 2021,
 * in first place gives "mlleranna20211", as the filter drops the "ü".
 */
function bibKey({ authors, year }: ResearchRecord, index: number): string {
  const name = (authorKey(authors[0]) || 'reference').replace(/[^a-z0-9\p{Script=Han}]/gu, '');
  return `${name}${year ?? 'nd'}${index + 1}`;
}

function bibEntry(record: ResearchRecord, index: number): string {
  // Joining no authors gives an empty string, which is turned into undefined so that present drops
  // the field.
  const fields = present([
    ['title', bibValue(record.title)],
    ['author', record.authors.map(bibAuthor).join(' and ') || undefined],
    ['year', record.year],
    ['journal', record.journal && bibValue(record.journal)],
    ['doi', bibAddress(record.doi)],
    ['abstract', record.abstract && bibValue(record.abstract)],
    ['url', bibAddress(record.url)],
    ['note', bibValue(`Metadata merged from ${record.sources.map(sourceLabel).join(', ')}`)],
  ]);
  return `@article{${bibKey(record, index)},\n${fields.map(([name, value]) => `  ${name} = {${value}}`).join(',\n')}\n}`;
}

export function exportResearchRecords(records: ResearchRecord[], format: ReferenceFormat): string {
  return format === 'ris' ? `${records.map(risEntry).join('\r\n\r\n')}\r\n` : `${records.map(bibEntry).join('\n\n')}\n`;
}
