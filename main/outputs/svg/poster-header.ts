// Logos, title, authors and the key message.

import type { JsonObject } from '../../../contracts/values.ts';
import { listField, requireText, textField } from '../fields.ts';
import { filledTexts, linesWithin } from './poster-text.ts';
import { type PosterPage, WHITE } from './poster-page.ts';
import type { EmbedVisual } from './poster-visuals.ts';
import { svgLine, svgRect, svgText } from './svg-elements.ts';

const MAX_LOGOS = 4;
const LOGO_GAP = 12;
const STRIP_HEIGHT = 12;
const BAND_TOP = 30;
const TITLE_LEADING = 1.12;
const [AUTHORS_LINE, AFFILIATION_LINE, MESSAGE_LINE] = [31, 26, 29];
const MESSAGE_LABEL_WIDTH = 132;

export interface PosterHeader {
  leftLogos: string[];
  rightLogos: string[];
  title: string[];
  authors: string[];
  affiliation: string[];
  message: string[];
  bandHeight: number;
  messageHeight: number;
  height: number;
}

export function readLogoPaths(input: JsonObject): string[] {
  const paths = listField(input, 'logoPaths').map((path, index) =>
    requireText(path, `第 ${index + 1} 个机构标识路径必须是字符串。`),
  );
  // The limit applies to what filledTexts returns, not to the length of the list as given.
  const logos = filledTexts(paths);
  if (logos.length > MAX_LOGOS) throw new Error('学术海报最多支持 4 个机构标识。');
  return logos;
}

export function measureHeader(input: JsonObject, logos: string[], page: PosterPage): PosterHeader {
  // A single logo goes to the left. Otherwise the right side takes the odd one: three logos are
  // split into one and two.
  const leftCount = logos.length <= 1 ? logos.length : Math.floor(logos.length / 2);
  const fullerSide = Math.max(leftCount, logos.length - leftCount);
  // The title is centred on the page, so both sides give up the width of the fuller one. Three
  // logos on a portrait A0 reserve 2 * (112 + 12) + 42 + 24 = 314, which leaves 1682 - 628 = 1054
  // for the title.
  const logoReserve = fullerSide * (page.logoSize + LOGO_GAP) + (logos.length > 0 ? page.margin + 24 : 0);
  const titleArea = page.width - 2 * Math.max(page.margin, logoReserve);

  const tooManyNames = '作者或单位信息超过标题区容量，请精简显示名称。';
  const lines = (field: string, units: number, capacity: number, refusal: string) =>
    linesWithin(textField(input, field), units, capacity, refusal);
  const title = lines('title', titleArea / page.titleSize, 3, '海报标题超过三行可读容量，请精简标题或改用横向版式。');
  // Authors are measured at 25 but drawn at 24, and the affiliation at 21 but drawn at 20, which
  // leaves a little room at the ends of the lines.
  const authors = lines('authors', titleArea / 25, 2, tooManyNames);
  const affiliation = lines('affiliation', titleArea / 21, 2, tooManyNames);
  // The 166 is the 154 at which drawKeyMessage starts the text, past the label, plus 12 on the
  // right.
  const message = lines(
    'keyMessage',
    (page.contentWidth - 166) / 21,
    3,
    '核心发现超过三行可读容量，请压缩为一句可验证的结论。',
  );

  const titleBlock =
    title.length * page.titleSize * TITLE_LEADING +
    authors.length * AUTHORS_LINE +
    affiliation.length * AFFILIATION_LINE;
  // The taller of logos and text decides. On a portrait A0 a single line each of title, authors
  // and affiliation needs 69.44 + 31 + 26 + 30 = 156.44, more than the 136 of the logos.
  const bandHeight = Math.max(page.logoSize + 24, titleBlock + 30);
  // One line would need 55 and is raised to 68; two lines take 84. Without a message the box takes
  // no height, and drawKeyMessage returns nothing.
  const messageHeight = message.length > 0 ? Math.max(68, MESSAGE_LINE * message.length + 26) : 0;
  return {
    leftLogos: logos.slice(0, leftCount),
    rightLogos: logos.slice(leftCount),
    title,
    authors,
    affiliation,
    message,
    bandHeight,
    messageHeight,
    height: BAND_TOP + bandHeight + messageHeight + 10,
  };
}

async function drawLogos(header: PosterHeader, page: PosterPage, embed: EmbedVisual): Promise<string[]> {
  const { logoSize, margin, width } = page;
  const step = logoSize + LOGO_GAP;
  // Both sides fill from the page margin inwards, so the first logo on the right is the outermost
  // one.
  const places = [
    ...header.leftLogos.map((path, index) => ({ path, x: margin + index * step })),
    ...header.rightLogos.map((path, index) => ({ path, x: width - margin - logoSize - index * step })),
  ];
  const y = BAND_TOP + (header.bandHeight - logoSize) / 2;
  const logos: string[] = [];
  // Embedding one at a time keeps the logos in the order of their places.
  for (const { path, x } of places) logos.push(await embed(path, { x, y, width: logoSize, height: logoSize }));
  return logos;
}

function drawTitleBlock(
  { title, authors, affiliation }: PosterHeader,
  { width, titleSize, theme }: PosterPage,
): string[] {
  const lineHeight = titleSize * TITLE_LEADING;
  const titleBaseline = BAND_TOP + titleSize;
  // Counts from the last title line. Two lines at size 62 have baselines 92 and 161.44, which puts
  // the authors at 199.44. Without authors the affiliation moves up to this baseline.
  const authorsBaseline = titleBaseline + (title.length - 1) * lineHeight + 38;
  const affiliationBaseline = authorsBaseline + authors.length * AUTHORS_LINE;
  const [x, anchor] = [width / 2, 'middle' as const];
  return [
    svgText(title, x, titleBaseline, { size: titleSize, color: theme.ink, weight: 760, lineHeight, anchor }),
    svgText(authors, x, authorsBaseline, {
      size: 24,
      color: theme.accentDark,
      weight: 620,
      lineHeight: AUTHORS_LINE,
      anchor,
    }),
    svgText(affiliation, x, affiliationBaseline, {
      size: 20,
      color: theme.muted,
      lineHeight: AFFILIATION_LINE,
      anchor,
    }),
  ];
}

function drawKeyMessage({ message, bandHeight, messageHeight: height }: PosterHeader, page: PosterPage): string[] {
  if (message.length === 0) return [];
  const { margin: x, theme } = page;
  // The box starts where the band ends, so a change to bandHeight moves both together.
  const y = BAND_TOP + bandHeight;
  const label = { size: 22, color: WHITE, weight: 720, anchor: 'middle' } as const;
  return [
    svgRect({ x, y, width: page.contentWidth, height }, theme.pale, theme.line, 1.2),
    svgRect({ x, y, width: MESSAGE_LABEL_WIDTH, height }, theme.accent),
    svgText(['核心发现'], x + MESSAGE_LABEL_WIDTH / 2, y + height / 2 + 8, label),
    svgText(message, x + 154, y + MESSAGE_LINE, { size: 21, color: theme.ink, weight: 560, lineHeight: MESSAGE_LINE }),
  ];
}

export async function drawHeader(header: PosterHeader, page: PosterPage, embed: EmbedVisual): Promise<string[]> {
  const { width, margin, theme } = page;
  // SVG paints in document order, so the white band has to precede the logos and the title that
  // lie on it. The closing rule lies within the 10 units that measureHeader adds below the
  // message.
  return [
    svgRect({ x: 0, y: 0, width, height: STRIP_HEIGHT }, theme.accentDark),
    svgRect({ x: 0, y: STRIP_HEIGHT, width, height: BAND_TOP + header.bandHeight - STRIP_HEIGHT }, WHITE),
    ...(await drawLogos(header, page, embed)),
    ...drawTitleBlock(header, page),
    ...drawKeyMessage(header, page),
    svgLine(margin, header.height - 2, width - margin, header.height - 2, theme.accent, 3),
  ];
}
