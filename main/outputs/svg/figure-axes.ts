import { distinct, isFiniteNumber } from '../../../contracts/values.ts';
import { labelCategories } from './category-labels.ts';
import { mergeOrders } from './category-order.ts';
import type { CrossValue, FigureSeries } from './figure-input.ts';
import type { Frame, SvgTextStyle } from './svg-elements.ts';

const TICK_COUNT = 5;
const MAX_TICKS = 12;
const MAX_CATEGORIES = 160;
export const CROSS_LABEL = { size: 12, color: '#606860', lineHeight: 15, anchor: 'middle' } satisfies SvgTextStyle;

export interface Tick {
  position: number;
  /** The lines of its label; none where labels would crowd one another. */
  label: string[];
}

export interface Axis<Value> {
  ticks: Tick[];
  positionOf(value: Value): number;
}

export interface CrossAxis extends Axis<CrossValue> {
  /** How many groups of bars share the axis. */
  groups: number;
}

type Across = Pick<Frame, 'x' | 'width'>;

interface Range {
  least: number;
  greatest: number;
  /** Years have no halves. */
  areWhole?: boolean;
}

export function ticks({ least: minimum, greatest: maximum, areWhole }: Range): number[] {
  if (minimum === maximum) return [minimum - 1, minimum, minimum + 1];
  const rawStep = Math.max((maximum - minimum) / TICK_COUNT, areWhole ? 1 : 0);
  const magnitude = 10 ** Math.floor(Math.log10(rawStep));
  const step = magnitude * ([1, 2, 5].find((factor) => rawStep / magnitude <= factor) ?? 10);
  const end = Math.ceil(maximum / step) * step + 0.01 * step;
  const values: number[] = [];
  for (let value = Math.floor(minimum / step) * step; value <= end && values.length < MAX_TICKS; value += step) {
    // Adding up 0.2 from -0.6 passes 5.55e-17, which no rounding to significant digits makes 0.
    values.push(Math.abs(value) < step * 1e-9 ? 0 : Number(value.toPrecision(12)));
  }
  return values;
}

/** Maps the values from `start` to `end` onto a stretch of the canvas, which runs backwards for a negative length. */
function scale(start: number, end: number, origin: number, length: number): (value: number) => number {
  const span = Math.max(1e-12, end - start);
  return (value) => origin + ((value - start) / span) * length;
}

/** Six digits hide what adding up leaves behind, but would turn 20230615 into another day. */
const tickLabel = (value: number) => String(Number.isInteger(value) ? value : Number(value.toPrecision(6)));

function numericAxis(range: Range, origin: number, length: number): Axis<number> {
  const { least, greatest } = range;
  const marks = ticks(range);
  const [start = Number.NaN, end = Number.NaN] = [marks[0], marks.at(-1)];
  const positionOf = scale(start, end, origin, length);
  if (!Number.isFinite(end - start + positionOf(least) + positionOf(greatest))) {
    throw new Error('坐标轴范围 必须是有限数值。');
  }
  return { positionOf, ticks: marks.map((value) => ({ position: positionOf(value), label: [tickLabel(value)] })) };
}

export function valueAxis(series: FigureSeries[], hasBars: boolean, plot: Frame): Axis<number> {
  let [least, greatest] = hasBars ? [0, 0] : [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const { y, error } of series) {
    for (let index = 0; index < y.length; index++) {
      const value = y[index] ?? 0;
      const halfLength = error[index] || 0;
      least = Math.min(least, value - halfLength);
      greatest = Math.max(greatest, value + halfLength);
    }
  }
  return numericAxis({ least, greatest }, plot.y + plot.height, -plot.height);
}

function categoryAxis(categories: string[], { x, width }: Across): CrossAxis {
  const { length } = categories;
  const place = scale(-0.5, Math.max(0.5, length - 0.5), x, width);
  const indexes = new Map(categories.map((category, index) => [category, index]));
  const labels = labelCategories(categories, width, CROSS_LABEL.size);
  return {
    groups: length,
    positionOf: (value) => place(indexes.get(String(value)) ?? 0),
    ticks: labels.map((label, index) => ({ position: place(index), label })),
  };
}

/** Bars stand on categories also when their x are numbers: on a scale, the first would cover the value axis. */
export function crossAxis(series: FigureSeries[], hasBars: boolean, plot: Across): CrossAxis {
  const given = series.reduce<CrossValue[]>((all, { x }) => all.concat(x), []);
  const values = hasBars ? distinct(given) : given;
  if (!values.every(isFiniteNumber)) {
    if (new Set(values.map(String)).size > MAX_CATEGORIES)
      throw new Error('分类横轴最多支持 160 个唯一类别；更高维数据应先筛选、分面或聚合。');
    return categoryAxis(mergeOrders(series.map(({ x }) => x.map(String))), plot);
  }
  if (hasBars && values.length <= MAX_CATEGORIES) return categoryAxis(values.sort((a, b) => a - b).map(String), plot);
  const range = { least: Math.min(...values), greatest: Math.max(...values), areWhole: values.every(Number.isInteger) };
  const axis = numericAxis(range, plot.x, plot.width);
  return { ticks: axis.ticks, groups: values.length, positionOf: (x) => axis.positionOf(Number(x)) };
}
