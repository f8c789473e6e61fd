// An Office file is a ZIP archive of XML parts that name each other through relationship parts.

import { posix } from 'node:path';
import yauzl, { type Entry, type ZipFile } from 'yauzl';
import { MIB } from '../../base/file-status.ts';
import { attributesOf, elements, textFromTags, withoutRootPrefix, xmlAttribute } from './xml-scan.ts';

const MAX_ZIP_ENTRIES = 10_000;
const MAX_XML_BYTES = 128 * MIB;
const MAX_CORE_BYTES = 2 * MIB;
const MAX_RELATIONSHIPS_BYTES = 8 * MIB;
/** Styles, headers, footers, notes and comments. */
export const MAX_SIDE_PART_BYTES = 16 * MIB;

export interface OfficeZip {
  archive: ZipFile;
  /** By exact name, without folder entries. */
  files: Map<string, Entry>;
}

export interface OfficeRelationship {
  /** The name of a part, or for an external relationship the address as written. */
  target: string;
  type: string;
  external: boolean;
}
export type Relationships = Map<string, OfficeRelationship>;

/** The container of the old Office formats, and of a new document that has a password. */
const COMPOUND_FILE_MARK = Buffer.from('d0cf11e0', 'hex');

function damagedFile(cause: unknown): Error {
  return new Error('此文件已损坏，或不是有效的 Office 文档；请用 Office/WPS 打开后重新保存。', { cause });
}

export async function loadOfficeZip(bytes: Buffer): Promise<OfficeZip> {
  if (COMPOUND_FILE_MARK.equals(bytes.subarray(0, COMPOUND_FILE_MARK.length))) {
    throw new Error(
      '此文件带有密码，或是改了扩展名的旧版 Office 文件；请用 Office/WPS 打开，另存为不带密码的 DOCX、XLSX 或 PPTX。',
    );
  }
  // Sizes are checked while inflating. Names are only looked up, never written, so an odd one is no reason to refuse.
  const options = { lazyEntries: true, validateEntrySizes: false, decodeStrings: false };
  const archive = await yauzl.fromBufferPromise(bytes, options).catch((error: unknown) => {
    throw damagedFile(error);
  });
  if (archive.entryCount > MAX_ZIP_ENTRIES) throw new Error('Office 文档内部条目超过 10,000 个，已拒绝读取。');
  const files = new Map<string, Entry>();
  try {
    for await (const entry of archive.eachEntry()) {
      const name = entry.fileNameRaw.toString('utf8').replaceAll('\\', '/');
      if (!name.endsWith('/')) files.set(name, entry);
    }
  } catch (error) {
    throw damagedFile(error);
  }
  return { archive, files };
}

async function* inflatedChunks({ archive }: OfficeZip, entry: Entry): AsyncGenerator<Buffer> {
  try {
    yield* await archive.openReadStreamPromise(entry);
  } catch (error) {
    throw damagedFile(error);
  }
}

/** The text of a part, or nothing when there is none. Inflating stops at the limit, whatever size is declared. */
export async function zipText(zip: OfficeZip, name: string, maximumBytes = MAX_XML_BYTES): Promise<string | undefined> {
  const entry = zip.files.get(name);
  if (!entry) return undefined;
  const limit = `${Math.round(maximumBytes / MIB)} MB`;
  if (entry.uncompressedSize > maximumBytes) throw new Error(`Office 文档内部条目 ${name} 超过 ${limit} 上限。`);
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of inflatedChunks(zip, entry)) {
    bytes += chunk.length;
    if (bytes > maximumBytes) throw new Error(`Office 文档内部条目 ${name} 解压后超过 ${limit} 上限。`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}

function partNumber(name: string): number {
  return Number(/(?<!\d)(\d+)(?:\.xml)?$/i.exec(name)?.[1] ?? Number.MAX_VALUE);
}

/** The parts whose names match, by the number at their end: slide2 comes before slide10. */
export function partNames(zip: OfficeZip, pattern: RegExp): string[] {
  return [...zip.files.keys()].filter((name) => pattern.test(name)).sort((a, b) => partNumber(a) - partNumber(b));
}

export function countParts(zip: OfficeZip, pattern: RegExp): number {
  return partNames(zip, pattern).length;
}

export async function coreTitle(zip: OfficeZip): Promise<string | undefined> {
  const xml = (await zipText(zip, 'docProps/core.xml', MAX_CORE_BYTES)) ?? '';
  const [title] = elements(xml, 'dc:title', 'cp:title');
  return (title && textFromTags(xml.slice(title.start, title.end), title.name)) || undefined;
}

/** The relationships that start at a part, by their ids. */
export async function relationshipMap(zip: OfficeZip, basePart: string): Promise<Relationships> {
  const { dir, base } = posix.parse(basePart);
  const xml = await zipText(zip, posix.join(dir, '_rels', `${base}.rels`), MAX_RELATIONSHIPS_BYTES);
  const relationships: Relationships = new Map();
  for (const attributes of attributesOf(withoutRootPrefix(xml ?? ''), 'Relationship')) {
    const id = xmlAttribute(attributes, 'Id');
    const written = xmlAttribute(attributes, 'Target');
    if (!id || !written) continue;
    const external = xmlAttribute(attributes, 'TargetMode')?.toLowerCase() === 'external';
    const target = external ? written : posix.resolve('/', dir, written).slice(1);
    relationships.set(id, { target, type: xmlAttribute(attributes, 'Type') ?? '', external });
  }
  return relationships;
}

/** The part that an element's `r:id` names; generated files choose prefixes of their own for it. */
export function relatedPart(attributes: string, relationships: Relationships): string | undefined {
  const relationship = relationships.get(xmlAttribute(attributes, '[\\w.-]+:id') ?? '');
  return relationship?.external === false ? relationship.target : undefined;
}
