// Reads the APIs' answers: XML without building a tree, and JSON whose members may be missing or malformed.

import { asList, asRecord, asText, type JsonObject } from '../../../../contracts/values.ts';
import { decodeEntities } from '../../web-research.ts';
import { compactText, compactTexts } from '../record-text.ts';
import { joined } from '../source-record.ts';

/** The plain text of a piece of markup. */
export function markupText(value: unknown): string | undefined {
  return compactText(decodeEntities(asText(value)));
}

export function xmlElement(name: string): RegExp {
  return new RegExp(String.raw`<${name}(?:\s[^>]*)?(?<!/)>([\s\S]*?)</${name}\s*>`, 'gi');
}

/** The raw content of every element of that name. */
export function xmlBlocks(block: string, name: string): string[] {
  return Array.from(block.matchAll(xmlElement(name)), ([, content = '']) => content);
}

export function xmlValue(block: string, name: string): string | undefined {
  return markupText(xmlElement(name).exec(block)?.[1]);
}

export function xmlValues(block: string, name: string): string[] {
  return xmlBlocks(block, name).flatMap((content) => markupText(content) ?? []);
}

export function objectsIn(list: unknown): JsonObject[] {
  return asList(list).map(asRecord);
}

/** The member at the end of a path of objects. */
export function memberAt(value: unknown, ...path: string[]): unknown {
  return path.reduce((current, name) => asRecord(current)[name], value);
}

/** Given name before family name, of those that are present. */
export function fullName(given: unknown, family: unknown): string | undefined {
  return joined(compactTexts([given, family]), ' ');
}
