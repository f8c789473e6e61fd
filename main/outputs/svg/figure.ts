/*
 * Draws a chart request as one SVG buffer and reports how many series and points it holds. The
 * request is read and checked, then measured into a layout, then drawn, because the plot area gets
 * the height that the title, conclusion, legend, axis labels and caption leave over. The same
 * layout goes to the legend, axis name and drawing steps, so their fixed offsets have to agree
 * with the heights reserved while measuring. Too many points, too little plot height or too large
 * a result ends in an error.
 */
import { clamp } from '../../../contracts/values.ts';
import type { OutputInput } from '../fields.ts';
import { textWidthUnits, wrapText } from '../line-breaking.ts';
import { element, xml } from '../markup.ts';
import { fitText } from './category-labels.ts';
import { CROSS_LABEL, type CrossAxis, crossAxis, valueAxis } from './figure-axes.ts';
import { type Figure, readFigure } from './figure-input.ts';
import { type Plot, seriesMarks } from './figure-marks.ts';
import { type Frame, type SvgTextStyle, svgDocument, svgLine, svgRect, svgText } from './svg-elements.ts';

const MAX_POINTS = 20_000;
const MAX_BYTES = 8 * 1024 * 1024;
/** More than the lines of the widest chart can show. */
const MAX_WRAPPED_CHARS = 4_000;
const MIN_PLOT_HEIGHT = 210;
const [LEFT_MARGIN, RIGHT_MARGIN] = [112, 58];
const TITLE_BASELINE = 38;
const LEGEND_ROW_HEIGHT = 25;
const [LEGEND_NAME_INDENT, LEGEND_GAP] = [31, 12];
const AXIS_COLOUR = '#384139';

const TITLE = { size: 25, color: '#1D2920', weight: 650, lineHeight: 31 };
const CONCLUSION = { size: 14, color: '#526057', weight: 500, lineHeight: 20 };
const LEGEND = { size: 12, color: '#455047' };
const CAPTION = { size: 11.5, color: '#6A746B', lineHeight: 16 };
const AXIS_NAME = { size: 15, color: '#374038', weight: 550, anchor: 'middle' } satisfies SvgTextStyle;

interface Layout {
  titleLines: string[];
  conclusionLines: string[];
  captionLines: string[];
  legendColumns: number;
  legendRows: number;
  frame: Frame;
  across: CrossAxis;
  /** What the labels of the x axis take beyond one line. */
  labelDepth: number;
}

/** As many columns as leave room for every name. */
function countLegendColumns({ series, width }: Figure, plotWidth: number): number {
  // The width of the widest name decides for all columns. With a plot 730 wide and a widest name
  // of 10 units, a column needs 10 * 12 + 31 + 12 = 163, so four would fit; a figure 900 wide
  // still stops at three, and two series never get more than two.
  const widest = Math.max(...series.map(({ name }) => textWidthUnits(name))) * LEGEND.size + LEGEND_NAME_INDENT;
  const most = width >= 1200 ? 4 : width >= 900 ? 3 : 2;
  return clamp(Math.floor(plotWidth / (widest + LEGEND_GAP)), 1, Math.min(series.length, most));
}

function layOut(figure: Figure): Layout {
  const width = figure.width - LEFT_MARGIN - RIGHT_MARGIN;
  // Dividing by the font size turns pixels into the units that wrapText counts in: 730 / 25 allows
  // 29.2 units per title line. Lines beyond the count are dropped, and an empty text yields no
  // lines and so takes no height.
  const linesOf = (text: string, { size }: SvgTextStyle, count: number) =>
    text ? wrapText(text.trim().slice(0, MAX_WRAPPED_CHARS), width / size).slice(0, count) : [];
  const titleLines = linesOf(figure.title, TITLE, 2);
  const conclusionLines = linesOf(figure.conclusion, CONCLUSION, 2);
  const captionLines = linesOf(figure.caption, CAPTION, 5);
  const legendColumns = countLegendColumns(figure, width);
  const legendRows = Math.ceil(figure.series.length / legendColumns);

  // Two title lines, one conclusion line and one legend row give 34 + 62 + 21 + 25 + 16 = 158.
  const top =
    34 + TITLE.lineHeight * titleLines.length + 21 * conclusionLines.length + LEGEND_ROW_HEIGHT * legendRows + 16;
  // The x axis comes before the frame height, because labels of several lines push up the bottom
  // of the plot. The value axis needs the finished frame and is therefore built later, in
  // drawFigure.
  const across = crossAxis(figure.series, figure.chartType === 'bar', { x: LEFT_MARGIN, width });
  const labelDepth = CROSS_LABEL.lineHeight * (Math.max(1, ...across.ticks.map(({ label }) => label.length)) - 1);
  const height = figure.height - top - (82 + labelDepth + CAPTION.lineHeight * captionLines.length);
  if (height < MIN_PLOT_HEIGHT)
    throw new Error('科研图高度不足以容纳标题、图例、坐标轴和图注，请增大 height 或精简文字。');
  const frame = { x: LEFT_MARGIN, y: top, width, height };
  return { titleLines, conclusionLines, captionLines, legendColumns, legendRows, frame, across, labelDepth };
}

function legend({ series, chartType }: Figure, { frame, legendColumns, legendRows }: Layout): string[] {
  const columnWidth = frame.width / legendColumns;
  const nameUnits = (columnWidth - LEGEND_NAME_INDENT) / LEGEND.size;
  return series.flatMap(({ name, color }, index) => {
    const left = frame.x + (index % legendColumns) * columnWidth;
    // Rows are counted upwards from the plot. With two rows the first is centred 54 above the
    // frame and the second 29 above it.
    const middle = frame.y - LEGEND_ROW_HEIGHT * (legendRows - Math.floor(index / legendColumns)) - 4;
    const sample =
      chartType === 'bar'
        ? [svgRect({ x: left, y: middle - 6, width: 22, height: 12 }, color)]
        : [
            svgLine(left, middle, left + 22, middle, color, 2.5),
            element('circle', { cx: left + 11, cy: middle, r: 3.5, fill: '#fff', stroke: color, 'stroke-width': 1.8 }),
          ];
    return [...sample, svgText(fitText(name, nameUnits, 1), left + LEGEND_NAME_INDENT, middle + 4, LEGEND)];
  });
}

function gridAndAxes({ x: left, y: top, width, height, across, up }: Plot): string[] {
  const [right, bottom] = [left + width, top + height];
  return [
    ...up.ticks.flatMap(({ position, label }) => [
      svgLine(left, position, right, position, '#E2E6E1', 1),
      svgText(label, left - 13, position + 5, { size: 13, color: '#667067', anchor: 'end' }),
    ]),
    svgLine(left, top, left, bottom, AXIS_COLOUR, 1.5),
    svgLine(left, bottom, right, bottom, AXIS_COLOUR, 1.5),
    ...across.ticks.flatMap(({ position, label }) => [
      svgLine(position, bottom, position, bottom + 6, AXIS_COLOUR),
      svgText(label, position, bottom + 25, CROSS_LABEL),
    ]),
  ];
}

function axisNames(figure: Figure, { frame, captionLines, labelDepth }: Layout): string[] {
  // With a caption the name stays 20 above the first caption line. Without one it is tied to the
  // lower edge of the figure.
  const baseline = captionLines.length > 0 ? frame.y + frame.height + labelDepth + 46 : figure.height - 24;
  const upright = {
    transform: `translate(28 ${frame.y + frame.height / 2}) rotate(-90)`,
    fill: AXIS_NAME.color,
    'font-size': AXIS_NAME.size,
    'font-weight': AXIS_NAME.weight,
    'text-anchor': AXIS_NAME.anchor,
  };
  return [
    svgText([figure.xLabel], frame.x + frame.width / 2, baseline, AXIS_NAME),
    element('text', upright, xml(figure.yLabel)),
  ];
}

async function drawingOf(figure: Figure, layout: Layout, plot: Plot): Promise<(string | Buffer)[]> {
  const marks: Buffer[] = [];
  // One series after the other, so the buffers keep the order of the series and a later series is
  // painted over an earlier one.
  for (const [index, series] of figure.series.entries())
    marks.push(...(await seriesMarks(figure, series, index, plot)));
  const { titleLines, conclusionLines, captionLines, labelDepth } = layout;
  return [
    svgRect({ x: 0, y: 0, width: figure.width, height: figure.height }, '#FFFFFF'),
    svgText(titleLines, plot.x, TITLE_BASELINE, TITLE),
    svgText(conclusionLines, plot.x, TITLE_BASELINE + TITLE.lineHeight * titleLines.length, CONCLUSION),
    ...legend(figure, layout),
    ...gridAndAxes(plot),
    ...axisNames(figure, layout),
    ...marks,
    svgText(captionLines, plot.x, plot.y + plot.height + labelDepth + 66, CAPTION),
  ];
}

export async function drawFigure(input: OutputInput): Promise<{ file: Buffer; series: number; points: number }> {
  const figure = readFigure(input);
  const points = figure.series.reduce((count, { x }) => count + x.length, 0);
  if (points > MAX_POINTS) throw new Error('科研图总数据点需在 1–20000 之间。');
  // NaN fails this comparison, so points without an error bar don't call for a definition, while a
  // half length of 0 does. seriesMarks uses the same test to decide whether to draw the bar.
  if (!figure.definesErrorBars && figure.series.some(({ error }) => error.some((halfLength) => halfLength >= 0))) {
    throw new Error('数据包含误差线时必须填写 errorBarDefinition，说明误差类型和统计口径。');
  }
  const layout = layOut(figure);
  const { width, height, chartType, series } = figure;
  const { frame, across } = layout;
  const plot = { ...frame, across, up: valueAxis(series, chartType === 'bar', frame) };

  const file = svgDocument({
    attributes: { width, height, viewBox: `0 0 ${width} ${height}`, role: 'img' },
    title: figure.title,
    description: `${figure.conclusion} ${chartType} figure with ${series.length} series and ${points} points.`,
    fontFamily: 'Aptos,Arial,Microsoft YaHei,sans-serif',
    drawing: await drawingOf(figure, layout, plot),
  });
  if (file.length > MAX_BYTES) throw new Error('科研图超过 8 MB，请减少数据点、系列或文字后重试。');
  return { file, series: series.length, points };
}
