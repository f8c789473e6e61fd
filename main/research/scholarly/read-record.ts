// Records that come from outside: the library's file, a restored vault, the page.

import { EVIDENCE_GRADES, type ResearchRecord } from '../../../contracts/research.ts';
import { isResearchSource } from '../../../contracts/research-sources.ts';
import { asList, asRecord, isFiniteNumber, isOneOf, isRecord } from '../../../contracts/values.ts';

const isText = (value: unknown) => typeof value === 'string';
const isFlag = (value: unknown) => typeof value === 'boolean';
/**
 * Looks at these two members only; the rest of the check is taken over as it came.
 */
const isCheck = (value: unknown) => isRecord(value) && isText(value.verifiedAt) && Array.isArray(value.conflicts);

/**
 * The five excluded members are read one by one in readResearchRecord. Because the table below
 * must satisfy this type, a new optional member in the contract won't compile until it has a test
 * here.
 */
type OptionalMember = Exclude<keyof ResearchRecord, 'id' | 'title' | 'authors' | 'sources' | 'sourceIds'>;

const OPTIONAL_MEMBERS = Object.entries({
  year: isFiniteNumber,
  publishedAt: isText,
  journal: isText,
  doi: isText,
  pmid: isText,
  pmcid: isText,
  abstract: isText,
  citedByCount: isFiniteNumber,
  type: isText,
  url: isText,
  openAccess: isFlag,
  score: isFiniteNumber,
  evidenceGrade: (value) => isOneOf(EVIDENCE_GRADES, value),
  claimable: isFlag,
  officialVerification: isCheck,
  authorDetails: Array.isArray,
  affiliations: Array.isArray,
  affiliationMappingStatus: isText,
  affiliationMappingComplete: isFlag,
} satisfies Record<OptionalMember, (value: unknown) => boolean>);

/** Nothing without an id and a title. Missing lists count as empty, and members of the wrong kind as absent. */
export function readResearchRecord(value: unknown): ResearchRecord | undefined {
  // Only the type is tested, so an empty id or title still passes.
  if (!isRecord(value) || !isText(value.id) || !isText(value.title)) return undefined;
  const record: ResearchRecord = {
    id: value.id,
    title: value.title,
    authors: asList(value.authors).filter(isText),
    sources: asList(value.sources).filter(isResearchSource),
    sourceIds: asRecord(value.sourceIds),
  };
  // Reflect.set accepts the name as a plain string, which a typed assignment would refuse. Values
  // are not copied, so nested lists and objects stay shared with the input.
  for (const [name, fits] of OPTIONAL_MEMBERS) if (fits(value[name])) Reflect.set(record, name, value[name]);
  return record;
}

export function readResearchRecords(values: unknown): ResearchRecord[] {
  // A rejected entry becomes an empty list and vanishes, so one bad entry doesn't cost the others.
  return asList(values).flatMap((value) => readResearchRecord(value) ?? []);
}
