// The frame that workbooks and presentations share (ECMA-376, transitional).

import { posix } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';
import { element, xml } from '../markup.ts';

export const SCHEMAS = 'http://schemas.openxmlformats.org';
export const DOCUMENT_RELATIONSHIPS = `${SCHEMAS}/officeDocument/2006/relationships`;
export const OFFICE_TYPES = 'application/vnd.openxmlformats-officedocument';

const PACKAGE_TYPES = 'application/vnd.openxmlformats-package';
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';

/** The first is `rId1`, the second `rId2`, and so on. */
export type Relationship = [type: string, target: string];

/**
 * `name` is the path in the archive, without a leading slash. `markup` comes without the XML
 * declaration, which `packOfficeFile` puts in front.
 */
export interface PackagePart {
  name: string;
  contentType: string;
  markup: string;
  relationships?: Relationship[];
}

export interface PackageProperties {
  title: string;
  creator: string;
  /** Elements of the extended properties that only this kind of file has. */
  details?: string[];
}

/**
 * For types in the office namespace only. The core properties use the package namespace, so
 * `packOfficeFile` writes out that pair itself.
 */
export function relationship(type: string, target: string): Relationship {
  return [`${DOCUMENT_RELATIONSHIPS}/${type}`, target];
}

/**
 * Ids come from the position in the list. Markup that refers to `rId2` therefore depends on the
 * order, and an entry added in front shifts the ids after it.
 */
function relationshipsXml(relationships: Relationship[]): string {
  return element(
    'Relationships',
    { xmlns: `${SCHEMAS}/package/2006/relationships` },
    relationships.map(([Type, Target], index) => element('Relationship', { Id: `rId${index + 1}`, Type, Target })),
  );
}

/**
 * Each listed part is named with a leading slash and its own type. The `.rels` files are not in
 * `parts` and get theirs from the default for their extension.
 */
function contentTypesXml(parts: PackagePart[]): string {
  return element(
    'Types',
    { xmlns: `${SCHEMAS}/package/2006/content-types` },
    element('Default', { Extension: 'rels', ContentType: `${PACKAGE_TYPES}.relationships+xml` }),
    element('Default', { Extension: 'xml', ContentType: 'application/xml' }),
    parts.map(({ name, contentType }) => element('Override', { PartName: `/${name}`, ContentType: contentType })),
  );
}

/**
 * Title and creator are escaped here, so callers pass plain text. Both dates share one clock
 * reading.
 */
function coreProperties({ title, creator }: PackageProperties): PackagePart {
  const now = new Date().toISOString();
  const markup = element(
    'cp:coreProperties',
    {
      'xmlns:cp': `${SCHEMAS}/package/2006/metadata/core-properties`,
      'xmlns:dc': 'http://purl.org/dc/elements/1.1/',
      'xmlns:dcterms': 'http://purl.org/dc/terms/',
      'xmlns:xsi': 'http://www.w3.org/2001/XMLSchema-instance',
    },
    element('dc:title', {}, xml(title)),
    element('dc:creator', {}, xml(creator)),
    ['dcterms:created', 'dcterms:modified'].map((name) => element(name, { 'xsi:type': 'dcterms:W3CDTF' }, now)),
  );
  return { name: 'docProps/core.xml', contentType: `${PACKAGE_TYPES}.core-properties+xml`, markup };
}

/**
 * `details` go in as markup without escaping, so they must be finished elements.
 */
function extendedProperties({ details = [] }: PackageProperties): PackagePart {
  const markup = element(
    'Properties',
    {
      xmlns: `${SCHEMAS}/officeDocument/2006/extended-properties`,
      'xmlns:vt': `${SCHEMAS}/officeDocument/2006/docPropsVTypes`,
    },
    '<Application>Quillfen</Application>',
    details,
    '<AppVersion>0.7</AppVersion>',
  );
  return { name: 'docProps/app.xml', contentType: `${OFFICE_TYPES}.extended-properties+xml`, markup };
}

export function packOfficeFile(
  main: PackagePart,
  others: PackagePart[],
  properties: PackageProperties,
): Promise<Buffer> {
  const core = coreProperties(properties);
  const extended = extendedProperties(properties);
  // The property parts belong in this list too, or they would be neither declared in the content
  // types nor written.
  const parts = [main, ...others, core, extended];
  const zip = new ZipFile();
  const add = (name: string, markup: string) =>
    zip.addBuffer(Buffer.from(DECLARATION + markup), name, { compressionLevel: 6 });

  add('[Content_Types].xml', contentTypesXml(parts));
  add(
    '_rels/.rels',
    relationshipsXml([
      relationship('officeDocument', main.name),
      [`${SCHEMAS}/package/2006/relationships/metadata/core-properties`, core.name],
      relationship('extended-properties', extended.name),
    ]),
  );
  // A part's relationships go into a `_rels` folder beside it: `xl/workbook.xml` has
  // `xl/_rels/workbook.xml.rels`. An empty list still writes that file.
  for (const { name, markup, relationships } of parts) {
    add(name, markup);
    if (relationships)
      add(`${posix.dirname(name)}/_rels/${posix.basename(name)}.rels`, relationshipsXml(relationships));
  }
  // Tells the archive that no more entries follow. Without it the output stream would not end, and
  // `buffer` would wait forever.
  zip.end();
  return buffer(zip.outputStream);
}
