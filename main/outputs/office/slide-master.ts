// The one master, blank layout and theme of every deck. Slides draw their own shapes and use no placeholders.

import { element } from '../markup.ts';
import { OFFICE_TYPES, type PackagePart, relationship } from './office-package.ts';
import { DRAWING_NS, MASTER_COLOURS, PPTX_NS, shapeTree } from './slide-shapes.ts';

/**
 * Shared by the master and the slides. The relative target works for both because
 * `ppt/slideMasters` and `ppt/slides` lie at the same depth.
 */
export const LAYOUT_RELATIONSHIP = relationship('slideLayout', '../slideLayouts/slideLayout1.xml');

/**
 * The keys become element names in the colour scheme, in this order, which is the one the format's
 * schema demands.
 */
const THEME_COLOURS = {
  dk1: '1F2A21',
  lt1: 'FFFFFF',
  dk2: '315E3A',
  lt2: 'F3F6F1',
  accent1: '1F4D2B',
  accent2: '92B69A',
  accent3: 'B8A86A',
  accent4: '6D8F91',
  accent5: '766A8F',
  accent6: 'A66D55',
  hlink: '2B6CB0',
  folHlink: '6B46C1',
};

/**
 * Ties the names that shapes may use to theme colours: text `tx1` takes `dk1`, 1F2A21, and
 * background `bg1` takes `lt1`, white. The six accents map to themselves through the generated
 * entries.
 */
const COLOUR_MAP = {
  ...Object.fromEntries([1, 2, 3, 4, 5, 6].map((number) => [`accent${number}`, `accent${number}`])),
  bg1: 'lt1',
  bg2: 'lt2',
  folHlink: 'folHlink',
  hlink: 'hlink',
  tx1: 'dk1',
  tx2: 'dk2',
};

function themeFont(name: string, latin: string): string {
  return element(name, {}, `<a:latin typeface="${latin}"/><a:ea typeface="Microsoft YaHei"/><a:cs typeface="Arial"/>`);
}

/**
 * The format asks for at least three fills, lines, effects and background fills, hence the
 * repeats. `phClr` stands for whatever colour the shape that refers to a style brings along.
 */
function formatScheme(): string {
  const solid = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
  // Positions and values are in thousandths of a percent, so 50,000 is 50%, and the stops at 0 and
  // 100,000 are the two ends of the gradient.
  const stop = (pos: number, shading: string) =>
    element('a:gs', { pos }, element('a:schemeClr', { val: 'phClr' }, element(shading, { val: 50_000 })));
  const gradient = element(
    'a:gradFill',
    { rotWithShape: 1 },
    element('a:gsLst', {}, stop(0, 'a:tint'), stop(100_000, 'a:shade')),
    '<a:lin ang="5400000" scaled="0"/>',
  );
  // Widths are in EMU, 12,700 to the point: 0.5, 1 and 1.5 points.
  const lines = [6350, 12_700, 19_050].map((w) => element('a:ln', { w }, solid, '<a:prstDash val="solid"/>'));
  return element(
    'a:fmtScheme',
    { name: 'Quillfen' },
    element('a:fillStyleLst', {}, solid, gradient, solid),
    element('a:lnStyleLst', {}, lines),
    element('a:effectStyleLst', {}, '<a:effectStyle><a:effectLst/></a:effectStyle>'.repeat(3)),
    element('a:bgFillStyleLst', {}, solid.repeat(3)),
  );
}

function pptxThemeXml(): string {
  const name = 'Quillfen';
  const colours = Object.entries(THEME_COLOURS).map(([role, val]) =>
    element(`a:${role}`, {}, element('a:srgbClr', { val })),
  );
  const schemes = [
    element('a:clrScheme', { name }, colours),
    element('a:fontScheme', { name }, themeFont('a:majorFont', 'Aptos Display'), themeFont('a:minorFont', 'Aptos')),
    formatScheme(),
  ];
  return element('a:theme', { 'xmlns:a': DRAWING_NS, name }, element('a:themeElements', {}, schemes));
}

/**
 * The master's markup names its layout as rId1, so the layout must come before the theme in
 * `relationships`. The layout's id, 2147483649, is one above the master's in the presentation
 * part, because masters and layouts share one range of ids and none may occur twice.
 */
export const MASTER_PARTS: PackagePart[] = [
  {
    name: 'ppt/slideMasters/slideMaster1.xml',
    contentType: `${OFFICE_TYPES}.presentationml.slideMaster+xml`,
    markup: element(
      'p:sldMaster',
      PPTX_NS,
      element('p:cSld', { name: 'Quillfen Master' }, shapeTree()),
      element('p:clrMap', COLOUR_MAP),
      '<p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="rId1"/></p:sldLayoutIdLst>',
      element(
        'p:txStyles',
        {},
        '<p:titleStyle><a:lvl1pPr algn="l"><a:defRPr sz="2800" b="1"/></a:lvl1pPr></p:titleStyle>',
        '<p:bodyStyle><a:lvl1pPr marL="342900" indent="-228600"><a:defRPr sz="1800"/></a:lvl1pPr></p:bodyStyle>',
        '<p:otherStyle><a:defPPr><a:defRPr lang="zh-CN"/></a:defPPr></p:otherStyle>',
      ),
    ),
    relationships: [LAYOUT_RELATIONSHIP, relationship('theme', '../theme/theme1.xml')],
  },
  {
    name: 'ppt/slideLayouts/slideLayout1.xml',
    contentType: `${OFFICE_TYPES}.presentationml.slideLayout+xml`,
    markup: element(
      'p:sldLayout',
      { ...PPTX_NS, type: 'blank', preserve: 1 },
      element('p:cSld', { name: 'Blank' }, shapeTree()),
      MASTER_COLOURS,
    ),
    relationships: [relationship('slideMaster', '../slideMasters/slideMaster1.xml')],
  },
  { name: 'ppt/theme/theme1.xml', contentType: `${OFFICE_TYPES}.theme+xml`, markup: pptxThemeXml() },
];
