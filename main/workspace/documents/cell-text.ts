// A workbook's text is either plain or a list of formatted runs.

import type { RunText } from './run-text.ts';
import { textAfter, type XmlTag, xmlAttribute } from './xml-scan.ts';

export const CELL_TEXT_TAGS = ['r', 'rPh', 't', 'vertAlign'];

export function addCellText(runs: RunText, xml: string, tag: XmlTag): void {
  if (tag.kind === 'close') return;
  if (tag.name === 't') runs.append(textAfter(xml, tag));
  else if (tag.name === 'vertalign') runs.format(xmlAttribute(tag.attributes, 'val') === 'superscript');
  else runs.beginRun();
}
