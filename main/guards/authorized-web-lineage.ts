// The agent may open only addresses that the user wrote or that stand in a search result's own fields. Text inside a
// page, a snippet or an error never adds one.

import { asList, asRecord, asText, parseJson } from '../../contracts/values.ts';
import { researchRecordAddresses, webRecordAddresses } from './record-addresses.ts';

const MAX_RESULT_ADDRESSES = 256;

/** By member of a tool's output: how to read the addresses of each of its items. */
type AddressLists = Record<string, (item: unknown) => string[]>;

const sourceAddresses = (source: unknown) => [asText(asRecord(source).url), asText(asRecord(source).queryUrl)];
const RECORD_LISTS: AddressLists = {
  formalRecords: researchRecordAddresses,
  candidateRecordsNotForCitation: researchRecordAddresses,
};
const SCHOLARLY_LISTS: AddressLists = { ...RECORD_LISTS, sources: sourceAddresses };
const LISTS_BY_TOOL = new Map<string, AddressLists>([
  ['web_search', { records: webRecordAddresses }],
  [
    'investigate_academic_person',
    { webRecords: webRecordAddresses, ...RECORD_LISTS, researchSources: sourceAddresses },
  ],
]);

export function normalizeAuthorizedWebUrl(value: string): string | undefined {
  if (!URL.canParse(value.trim())) return undefined;
  const url = new URL(value.trim());
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return undefined;
  url.hash = '';
  return url.href;
}

/** `output` is the tool's own, before the content boundary has changed it. */
export function authorizedUrlsFromRetrievalOutput(toolName: string, output: string): Set<string> {
  const result = asRecord(parseJson(output));
  const addresses = Object.entries(LISTS_BY_TOOL.get(toolName) ?? SCHOLARLY_LISTS).flatMap(([member, addressesOf]) =>
    asList(result[member]).slice(0, MAX_RESULT_ADDRESSES).flatMap(addressesOf),
  );
  const authorized = new Set<string>();
  for (const address of addresses) {
    const url = normalizeAuthorizedWebUrl(address);
    if (url) authorized.add(url);
    if (authorized.size === MAX_RESULT_ADDRESSES) break;
  }
  return authorized;
}
