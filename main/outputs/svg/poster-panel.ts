// One section as a panel: a heading band, text, and a grid of figures.

import { element } from '../markup.ts';
import { type PosterPage, type PosterTheme, WHITE } from './poster-page.ts';
import { countField, type Emphasis, type PosterSection } from './poster-section-input.ts';
import { linesOf, linesWithin } from './poster-text.ts';
import type { EmbedVisual } from './poster-visuals.ts';
import { type Frame, svgRect, svgText } from './svg-elements.ts';

const MAX_FIGURE_COLUMNS = 3;
const [SIDE_PADDING, END_PADDING] = [15, 16];
const FIGURE_GAP = 12;
const TEXT_TO_FIGURES = 14;
const IMAGE_INSET = 2;

/**
 * These are names of theme colours, not colours; drawPanel resolves them against the page's theme.
 */
const EMPHASIS_COLOURS: Record<Emphasis, { fill: keyof PosterTheme; band: keyof PosterTheme }> = {
  standard: { fill: 'panel', band: 'accent' },
  result: { fill: 'result', band: 'accentDark' },
  conclusion: { fill: 'conclusion', band: 'highlight' },
};

/** Its frame lies relative to the grid's top left corner. */
interface GridCell extends Frame {
  path: string;
  captionLines: string[];
}

export interface Panel {
  section: PosterSection;
  width: number;
  height: number;
  headingLines: string[];
  bandHeight: number;
  textRows: string[];
  /** From the panel's top. */
  gridTop: number;
  cells: GridCell[];
}

function textRowsOf({ body, bullets }: PosterSection, units: number): string[] {
  // The 1.8 units make room for the bullet sign or the indent, and the floor of 8 keeps a narrow
  // panel from wrapping at almost nothing. Continuation lines begin with blanks, which is why
  // drawPanel asks for keepsBlanks.
  const bulletRows = (bullet: string) =>
    linesOf(bullet, Math.max(8, units - 1.8)).map((line, index) => (index === 0 ? '• ' : '  ') + line);
  return [...linesOf(body, units), ...bullets.flatMap(bulletRows)];
}

function layOutGrid({ figures, figureColumns, number }: PosterSection, innerWidth: number, { caption }: PosterPage) {
  const wanted = countField(figureColumns ?? 2, number, 'figureColumns', MAX_FIGURE_COLUMNS);
  // There are no more columns than figures, so a single figure gets the full width. The lower
  // bound of 1 keeps the width calculation and the loop step valid when there are no figures.
  const columns = Math.max(1, Math.min(wanted, figures.length));
  // An inner width of 760 with two columns gives (760 - 12) / 2 = 374 for each figure.
  const width = (innerWidth - FIGURE_GAP * (columns - 1)) / columns;
  const heightWithCaption = ({ height, captionLines: { length } }: GridCell) =>
    height + (length > 0 ? 8 + length * caption.lineHeight : 0);

  const cells: GridCell[] = [];
  let y = 0;
  for (let first = 0; first < figures.length; first += columns) {
    const row = figures.slice(first, first + columns).map((figure, column) => ({
      path: figure.path,
      captionLines: linesOf(figure.caption, width / caption.size),
      x: column * (width + FIGURE_GAP),
      y,
      width,
      height: Math.round(width * figure.heightRatio),
    }));
    cells.push(...row);
    // The tallest cell, caption included, sets where the next row starts. A figure 374 wide with
    // ratio 0.75 is 281 high, and one dense caption line makes that 281 + 8 + 21 = 310.
    y += Math.max(...row.map(heightWithCaption)) + FIGURE_GAP;
  }
  // Takes off the gap after the last row; without figures this would be negative, hence the bound
  // at 0.
  return { cells, height: Math.max(0, y - FIGURE_GAP) };
}

export function measurePanel(section: PosterSection, page: PosterPage): Panel {
  // A wide panel also covers the gaps between its columns: 2 * 790 + 18 = 1598, the full content
  // width of a dense portrait A0.
  const width = section.span * page.columnWidth + (section.span - 1) * page.gap;
  const innerWidth = width - 2 * SIDE_PADDING;
  const { heading } = section;
  const headingLines = linesWithin(
    heading,
    innerWidth / page.heading.size,
    2,
    `海报板块“${heading}”的标题超过两行容量。`,
  );
  const bandHeight = Math.max(45, headingLines.length * page.heading.lineHeight + 12);
  const textRows = textRowsOf(section, innerWidth / page.body.size);
  const grid = layOutGrid(section, innerWidth, page);
  const gap = textRows.length > 0 && grid.cells.length > 0 ? TEXT_TO_FIGURES : 0;
  // With one dense heading line and five text rows the grid starts at 46 + 16 + 135 + 14 = 211.
  // The extra gap applies only when both text and figures exist.
  const gridTop = bandHeight + END_PADDING + textRows.length * page.body.lineHeight + gap;
  const height = gridTop + grid.height + END_PADDING;
  return { section, width, height, headingLines, bandHeight, textRows, gridTop, cells: grid.cells };
}

async function drawCell(cell: GridCell, { caption, theme }: PosterPage, embed: EmbedVisual): Promise<string> {
  const { x, y, width, height } = cell;
  // The image is painted after its frame, and without the inset it would cover the frame line.
  const inside = {
    x: x + IMAGE_INSET,
    y: y + IMAGE_INSET,
    width: width - 2 * IMAGE_INSET,
    height: height - 2 * IMAGE_INSET,
  };
  return (
    svgRect(cell, WHITE, theme.line, 1) +
    (await embed(cell.path, inside)) +
    svgText(cell.captionLines, inside.x, y + height + caption.size + 6, { ...caption, color: theme.muted })
  );
}

export async function drawPanel(panel: Panel, { x, y }: Pick<Frame, 'x' | 'y'>, page: PosterPage, embed: EmbedVisual) {
  const { section, width, height, bandHeight } = panel;
  const { theme, heading, body } = page;
  const { fill, band } = EMPHASIS_COLOURS[section.emphasis];
  const figures: string[] = [];
  for (const cell of panel.cells) {
    // Cells are stored relative to the grid, so a panel can be measured before its place is known.
    // The shift to page coordinates is made on a copy and leaves the panel as measured.
    figures.push(await drawCell({ ...cell, x: x + SIDE_PADDING + cell.x, y: y + panel.gridTop + cell.y }, page, embed));
  }
  // Text is placed by its baseline, so the font size is added to reach the first row below the
  // padding.
  const textBaseline = y + bandHeight + END_PADDING + body.size;
  return element(
    'g',
    { 'data-poster-section': section.number },
    svgRect({ x, y, width, height }, theme[fill], theme.line, 1.5),
    svgRect({ x, y, width, height: bandHeight }, theme[band]),
    svgText(panel.headingLines, x + SIDE_PADDING, y + heading.size + 6, { ...heading, color: WHITE, weight: 720 }),
    svgText(panel.textRows, x + SIDE_PADDING + 1, textBaseline, { ...body, color: theme.ink, keepsBlanks: true }),
    figures,
  );
}
