/*
 * Builds the DrawingML for text boxes and rectangles and gathers them in a slide's shape tree.
 * Callers give boxes in inches and text sizes in points; the conversion to the format's units
 * happens here. A shape is kept as a function waiting for its id, and `shapeTree` calls these
 * functions in order, so ids are unique within a slide without callers having to count.
 */
import { element, xml } from '../markup.ts';
import { DOCUMENT_RELATIONSHIPS, SCHEMAS } from './office-package.ts';

export const DRAWING_NS = `${SCHEMAS}/drawingml/2006/main`;
export const PPTX_NS = {
  'xmlns:a': DRAWING_NS,
  'xmlns:r': DOCUMENT_RELATIONSHIPS,
  'xmlns:p': `${SCHEMAS}/presentationml/2006/main`,
};
export const MASTER_COLOURS = '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>';

/** To the inch. */
const EMU = 914_400;
/**
 * Id 1 belongs to the group at the root of the tree.
 */
const FIRST_SHAPE_ID = 2;

/** In inches, from the slide's top left corner. */
export type Box = [x: number, y: number, width: number, height: number];

export interface SlideTextStyle {
  /** In points. */
  size: number;
  color: string;
  bold?: boolean;
  bullet?: boolean;
}

/** A shape gets its id from its place in the tree. */
export type Shape = (id: number) => string;

export function solidFill(color: string): string {
  return `<a:solidFill><a:srgbClr val="${color}"/></a:solidFill>`;
}

/**
 * Offsets and extents must be whole numbers, hence the rounding: 0.75 inches becomes 685,800.
 */
function shapeProperties(box: Box, fill: string): string {
  const [x, y, cx, cy] = box.map((inches) => Math.round(inches * EMU));
  return element(
    'p:spPr',
    {},
    element('a:xfrm', {}, element('a:off', { x, y }), element('a:ext', { cx, cy })),
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>',
    fill,
    '<a:ln><a:noFill/></a:ln>',
  );
}

function shapeIdentity(id: number, name: string, txBox?: 1): string {
  return element('p:nvSpPr', {}, element('p:cNvPr', { id, name }), element('p:cNvSpPr', { txBox }), '<p:nvPr/>');
}

/**
 * Font sizes are in hundredths of a point, so 8.5 becomes 850.
 */
function pptxRun(text: string, { size, color, bold }: SlideTextStyle): string {
  const properties = element(
    'a:rPr',
    { lang: 'zh-CN', altLang: 'en-US', sz: Math.round(size * 100), b: bold ? 1 : undefined },
    solidFill(color),
    '<a:latin typeface="Aptos"/><a:ea typeface="Microsoft YaHei"/>',
  );
  return element('a:r', {}, properties, element('a:t', {}, xml(text)));
}

/**
 * Margins are in EMU: the text of a bullet point begins 27 points in, and its bullet hangs 18
 * points to the left of that. A plain paragraph sets both to zero and turns bullets off.
 */
function paragraph(text: string, style: SlideTextStyle): string {
  return element(
    'a:p',
    {},
    style.bullet
      ? '<a:pPr marL="342900" indent="-228600" algn="l"><a:buChar char="•"/></a:pPr>'
      : '<a:pPr marL="0" indent="0" algn="l"><a:buNone/></a:pPr>',
    pptxRun(text, style),
    element('a:endParaRPr', { lang: 'zh-CN', sz: Math.round(style.size * 100) }),
  );
}

/** One paragraph for each line. The format knows no text box without a paragraph, so no lines give no shape. */
export function pptxTextBox(name: string, lines: string[], style: SlideTextStyle, box: Box): Shape[] {
  if (lines.length === 0) return [];
  // The text needs no id, so it is built once here, and only the shell around it waits for one.
  const body = element(
    'p:txBody',
    {},
    '<a:bodyPr wrap="square" lIns="0" tIns="0" rIns="0" bIns="0" anchor="t"/><a:lstStyle/>',
    lines.map((line) => paragraph(line, style)),
  );
  return [(id) => element('p:sp', {}, shapeIdentity(id, name, 1), shapeProperties(box, '<a:noFill/>'), body)];
}

export function pptxRect(name: string, color: string, box: Box): Shape {
  return (id) => element('p:sp', {}, shapeIdentity(id, name), shapeProperties(box, solidFill(color)));
}

/**
 * Later shapes lie on top of earlier ones. Without shapes the tree holds just the group's own
 * properties, which is what the master and the blank layout use.
 */
export function shapeTree(shapes: Shape[] = []): string {
  return element(
    'p:spTree',
    {},
    '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr>',
    '<p:grpSpPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/>',
    '<a:chOff x="0" y="0"/><a:chExt cx="0" cy="0"/></a:xfrm></p:grpSpPr>',
    shapes.map((shape, index) => shape(FIRST_SHAPE_ID + index)),
  );
}
