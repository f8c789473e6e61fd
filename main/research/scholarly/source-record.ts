import { doiLink, type ResearchRecord } from '../../../contracts/research.ts';
import type { ResearchSource } from '../../../contracts/research-sources.ts';
import { isFiniteNumber, trimmedText } from '../../../contracts/values.ts';
import { compactText, stableId, withoutAbsent } from './record-text.ts';

export type WorkFields = Omit<ResearchRecord, 'id' | 'sources' | 'sourceIds'>;

/** A work as one source describes it. Without an identifier of the source's own, the stable id stands in. */
export function sourceRecord(source: ResearchSource, ownId: string | undefined, work: WorkFields): ResearchRecord {
  const identifier = ownId ?? stableId(work);
  return withoutAbsent({
    id: `${source}:${identifier}`,
    ...work,
    sources: [source],
    sourceIds: { [source]: identifier },
  });
}

/** The DOI link, else the source's own page of the work. */
export function workLink(doi: string | undefined, ownPage: unknown): string | undefined {
  return doi ? doiLink(doi) : compactText(ownPage);
}

/** Some indexes fill a missing title with this word. */
export function realTitle(title: string | undefined): string | undefined {
  return title === 'Untitled' ? undefined : title;
}

export function numberOf(value: unknown): number | undefined {
  return isFiniteNumber(value) ? value : undefined;
}

export function numberOrNumericText(value: unknown): number | undefined {
  return numberOf(trimmedText(value) ? Number(value) : value);
}

/** Absent when there is nothing to join. */
export function joined(texts: string[], separator: string): string | undefined {
  return texts.join(separator) || undefined;
}

export function isoDate(year: number, month: number, day: number): string {
  return [year, ...[month, day].map((part) => String(part || 1).padStart(2, '0'))].join('-');
}
