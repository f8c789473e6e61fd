import { clamp } from '../../../contracts/values.ts';
import { attributesOf, elements, xmlAttribute } from './xml-scan.ts';

const HEADING_ID = /^(?:heading|标题)/i;
const HEADING_NAME = /^(?:heading|标题)\s*\d$/i;

/** The level of a paragraph style, by its id; nothing for a style that is no heading. */
export type HeadingLevels = (styleId?: string) => number | undefined;

const levelIn = (text: string) => clamp(Number(/\d+/.exec(text)?.[0] ?? 2), 1, 6);

/** Chinese Word and WPS give their styles ids such as "1" or "a3"; only the name in the styles part says "heading 1". */
export function headingLevels(stylesXml: string): HeadingLevels {
  const levelsById = new Map<string, number>();
  for (const { attributes, content } of elements(stylesXml, 'w:style')) {
    const id = xmlAttribute(attributes, 'w:styleId');
    const name = xmlAttribute(attributesOf(content, 'w:name')[0] ?? '', 'w:val') ?? '';
    if (id && HEADING_NAME.test(name)) levelsById.set(id, levelIn(name));
  }
  return (styleId = '') => levelsById.get(styleId) ?? (HEADING_ID.test(styleId) ? levelIn(styleId) : undefined);
}
