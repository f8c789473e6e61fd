/*
 * Turns the raw arguments for a chart into a checked `Figure`, or throws at the first fault.
 * `readFigure` checks the path and the texts, then reads each series and its points into columns.
 * Sizes out of range are adjusted rather than refused.
 */
import { asList, asRecord, asText, clamp, isFiniteNumber, type JsonObject } from '../../../contracts/values.ts';
import { finite, isAbsent, type OutputInput, requireExtension, requireRecords, textField } from '../fields.ts';

const MAX_SERIES = 12;
/**
 * Shorter than the greatest number of series, so the ninth takes the first colour again.
 */
const PALETTE = ['#215C35', '#4E7F80', '#9A663F', '#6D5A8C', '#B08A32', '#3C6D9A', '#8C4F58', '#5C7A45'];

/**
 * A string stays one even if it looks like a number, and then makes the axis one of categories.
 */
export type CrossValue = number | string;

/** The points stand in columns, which spares the collector 20,000 records. */
export interface FigureSeries {
  name: string;
  color: string;
  x: CrossValue[];
  y: Float64Array;
  /** Half the length of each error bar; NaN where a point has none. */
  error: Float64Array;
}

export interface Figure {
  title: string;
  conclusion: string;
  /** Anything but "line" and "bar" draws as a scatter chart. */
  chartType: string;
  xLabel: string;
  yLabel: string;
  series: FigureSeries[];
  /** The caption with the notes on sample size, error bars and source. */
  caption: string;
  /**
   * False for a definition of spaces only.
   */
  definesErrorBars: boolean;
  width: number;
  height: number;
}

const isBlank = (value: unknown) => isAbsent(value) || (typeof value === 'string' && !value.trim());

function readPoints(points: unknown[], seriesIndex: number): Pick<FigureSeries, 'x' | 'y' | 'error'> {
  const columns = { y: new Float64Array(points.length), error: new Float64Array(points.length) };
  // The member's path is put together only for values that aren't finite numbers already, which
  // spares most points that work. `finite` also takes numeric text such as "4.5".
  const read = (value: unknown, index: number, member: string) =>
    isFiniteNumber(value) ? value : finite(value, `series[${seriesIndex}].points[${index}].${member}`);
  const crossValues = points.map((point, index) => {
    const { x, y, error } = asRecord(point);
    if (isBlank(x)) throw new Error(`第 ${seriesIndex + 1} 个系列的第 ${index + 1} 个数据点缺少 x。`);
    // A missing measurement must not be drawn as a measured 0.
    columns.y[index] = read(isBlank(y) ? Number.NaN : y, index, 'y');
    // Only an absent `error` means no bar. Its NaN passes the check below, as NaN is not less than
    // 0.
    const halfLength = error === undefined ? Number.NaN : read(error, index, 'error');
    if (halfLength < 0) throw new Error('误差值不能为负数。');
    columns.error[index] = halfLength;
    // Other values, such as true, become categories named by their JSON.
    return typeof x === 'number' || typeof x === 'string' ? x : JSON.stringify(x);
  });
  return { x: crossValues, ...columns };
}

function readSeries(series: JsonObject, index: number): FigureSeries {
  const name = textField(series, 'name').trim();
  const points = asList(series.points);
  if (!name || points.length === 0) throw new Error(`第 ${index + 1} 个系列缺少名称或数据点。`);
  // Anything but six hex digits after a `#` falls back to the palette, even a short form like
  // `#abc`.
  const [color = PALETTE[index % PALETTE.length] ?? ''] = /^#[\da-f]{6}$/i.exec(asText(series.color)) ?? [];
  return { name, color, ...readPoints(points, index) };
}

const CAPTION_PARTS = {
  caption: '',
  sampleSizeNote: '样本量：',
  errorBarDefinition: '误差线：',
  sourceDataNote: '源数据：',
};

function captionOf(input: JsonObject): string {
  const parts = Object.entries(CAPTION_PARTS).map(([field, label]) => ({
    label,
    text: textField(input, field).trim(),
  }));
  // Empty parts drop out. "图注。" and a sample size of "n=4" join as "图注。；样本量：n=4", and the
  // replacement leaves "图注；样本量：n=4".
  return parts
    .flatMap(({ label, text }) => (text ? [label + text] : []))
    .join('；')
    .replace(/[。；]；/g, '；');
}

export function readFigure(input: OutputInput): Figure {
  requireExtension(input.path, '.svg', '科研图');
  const texts = {
    title: textField(input, 'title'),
    conclusion: textField(input, 'conclusion'),
    xLabel: textField(input, 'xLabel').trim(),
    yLabel: textField(input, 'yLabel').trim(),
  };
  if (Object.values(texts).some(isBlank)) throw new Error('科研图必须包含标题、核心结论和横纵坐标名称。');
  // A height of 100 becomes 520, and a missing one 800.
  return {
    ...texts,
    chartType: asText(input.chartType),
    series: requireRecords(input, 'series', MAX_SERIES, '科研图需包含 1–12 个数据系列。').map(readSeries),
    caption: captionOf(input),
    definesErrorBars: !isBlank(input.errorBarDefinition),
    width: Math.round(clamp(finite(input.width ?? 1200, 'width'), 720, 2400)),
    height: Math.round(clamp(finite(input.height ?? 800, 'height'), 520, 1800)),
  };
}
