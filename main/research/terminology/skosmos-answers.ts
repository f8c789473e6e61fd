// Reads the JSON-LD of AGROVOC's Skosmos browser, in which a property with one value is no list.

import type { ByLanguage, TerminologyRecord, TermLanguage } from '../../../contracts/terminology.ts';
import { asList, asRecord, asText, isRecord, type JsonObject, trimmedText } from '../../../contracts/values.ts';
import { folded } from '../text-keys.ts';

/** Where a definition node keeps its text; the first that it has counts. */
const DEFINITION_MEMBERS = ['http://www.w3.org/1999/02/22-rdf-syntax-ns#value', 'rdf:value', 'label', 'prefLabel'];

export interface Candidate {
  uri: string;
  label: string;
}

function valuesOf(property: unknown): JsonObject[] {
  return [property].flat().filter(isRecord);
}

function valuesByLanguage(property: unknown): ByLanguage<string[]> {
  const texts: ByLanguage<string[]> = {};
  for (const { lang, value } of valuesOf(property)) {
    const text = trimmedText(value);
    if (text && (lang === 'zh' || lang === 'en')) (texts[lang] ??= []).push(text);
  }
  return texts;
}

function firstValues(property: unknown): ByLanguage<string> {
  const { zh: [zh] = [], en: [en] = [] } = valuesByLanguage(property);
  return { ...(zh && { zh }), ...(en && { en }) };
}

/** 2 for a label that is the term itself, 1 for one that begins with it. */
function closeness({ prefLabel, altLabel, matchedPrefLabel }: JsonObject, term: string): number {
  const labels = [prefLabel, altLabel, matchedPrefLabel].map((label) => folded(trimmedText(label)));
  if (labels.includes(term)) return 2;
  return labels.some((label) => label.startsWith(term)) ? 1 : 0;
}

/** The service answers by the alphabet: "acid soils" stands far before "soil". */
export function readCandidates(answer: unknown, query: string, limit: number): Candidate[] {
  const term = folded(query);
  const candidates = new Map<string, Candidate & { closeness: number }>();
  for (const result of asList(asRecord(answer).results).filter(isRecord)) {
    const { uri, prefLabel: label } = result;
    if (typeof uri !== 'string' || typeof label !== 'string') continue;
    const known = candidates.get(uri)?.closeness ?? 0;
    candidates.set(uri, { uri, label, closeness: Math.max(known, closeness(result, term)) });
  }
  return [...candidates.values()].sort((left, right) => right.closeness - left.closeness).slice(0, limit);
}

/** Without an answer, the record holds the candidate's label alone. */
export function readConcept(answer: unknown, { uri, label }: Candidate, language: TermLanguage): TerminologyRecord {
  const graph = valuesOf(asRecord(answer).graph);
  const nodeAt = (address: unknown) => graph.find((node) => node.uri === address) ?? {};
  const concept = nodeAt(uri);
  // A concept often has one definition node for each language.
  const definitions = valuesOf(concept['skos:definition']).flatMap((reference) => {
    const node = nodeAt(reference.uri);
    return DEFINITION_MEMBERS.map((member) => node[member]).find(Boolean);
  });
  const broaderUri = asText(valuesOf(concept.broader)[0]?.uri);
  const modifiedAt = asText(valuesOf(concept['dct:modified'])[0]?.value);
  return {
    uri,
    preferred: { [language]: label, ...firstValues(concept.prefLabel) },
    alternative: valuesByLanguage(concept.altLabel),
    definition: firstValues(definitions),
    ...(broaderUri && { broaderUri }),
    ...(modifiedAt && { modifiedAt }),
    source: 'AGROVOC',
  };
}
