import { type Attributes, attributeText } from '../markup.ts';
import { readWellFormedXml, type StartTag, type XmlAttribute } from './well-formed-xml.ts';

const XML_DECLARATION = /^\s*<\?xml[^>]*>\s*/i;
const PLACEMENT_ATTRIBUTE = /^(?:x|y|width|height|preserveAspectRatio)$/i;
const LENGTH = /^.\s*((?:\d+(?:\.\d+)?|\.\d+)(?:e[+-]?\d+)?)\s*(?:([a-z]+)\s*)?.$/i;
const PIXELS_PER_UNIT: Record<string, number> = {
  '': 1,
  px: 1,
  pt: 4 / 3,
  pc: 16,
  in: 96,
  cm: 96 / 2.54,
  mm: 96 / 25.4,
};

/** Each pattern matches what stands in front of an id. */
const URL_REFERENCE = /url\s*\((?:[\s"']|&quot;|&apos;)*#/gi;
const ID_PLACES: [attribute: RegExp, place: RegExp][] = [
  [/^(?:xml:)?id$/, /^./],
  [/(?:^|:)href$/, /^.\s*#/],
  [/^aria-(?:labelledby|describedby)$/, /(?:^.|\s)(?=[^\s"'])/g],
];

/** R names the letters of every figure alike, so two figures in one document would swap theirs. */
function withOwnIds({ name, quoted }: XmlAttribute, idPrefix: string): string {
  const place = ID_PLACES.find(([attribute]) => attribute.test(name))?.[1] ?? URL_REFERENCE;
  return ` ${name}=${quoted.replace(place, `$&${idPrefix}`)}`;
}

function pixelsOf({ attributes }: StartTag, dimension: string): number {
  const [, number, unit = ''] = LENGTH.exec(attributes.find(({ name }) => name === dimension)?.quoted ?? '') ?? [];
  return Number(number) * (PIXELS_PER_UNIT[unit.toLowerCase()] ?? Number.NaN);
}

/** Without a `viewBox` a figure would be cut off at its frame and not scaled into it. */
function missingViewBox(root: StartTag): string | undefined {
  if (root.attributes.some(({ name }) => name === 'viewBox')) return undefined;
  const [width, height] = [pixelsOf(root, 'width'), pixelsOf(root, 'height')];
  return width > 0 && height > 0 ? `0 0 ${width} ${height}` : undefined;
}

/** An SVG file as an element of another SVG; nothing when it is no well-formed document with an `svg` root. */
export function nestSvg(source: string, placement: Attributes, idPrefix: string): string | undefined {
  const pieces = readWellFormedXml(source.replace(XML_DECLARATION, '')) ?? [];
  const root = pieces.find((piece) => typeof piece !== 'string');
  if (root?.name.toLowerCase() !== 'svg') return undefined;

  const write = (tag: StartTag) => {
    const isRoot = tag === root;
    const placed = isRoot ? attributeText({ ...placement, viewBox: missingViewBox(root) }) : '';
    const kept = tag.attributes.filter(({ name }) => !isRoot || !PLACEMENT_ATTRIBUTE.test(name));
    const own = kept.map((attribute) => withOwnIds(attribute, idPrefix)).join('');
    return `<${tag.name}${placed}${own}${tag.isEmpty ? '/' : ''}>`;
  };
  return pieces.map((piece) => (typeof piece === 'string' ? piece : write(piece))).join('');
}
