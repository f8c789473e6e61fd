import { distinct, isFiniteNumber } from '../../../contracts/values.ts';
import type { CrossValue, FigureSeries } from './figure-input.ts';
import type { Frame } from './svg-elements.ts';

const MAX_TICKS = 12;
const MAX_CATEGORIES = 160;
const MAX_LABEL_CHARS = 22;
const MIN_LABEL_SPACING = 80;

export interface Tick {
  position: number;
  /** Absent where labels would crowd one another. */
  label?: string;
}

export interface Axis<Value> {
  ticks: Tick[];
  positionOf(value: Value): number;
}

export interface CrossAxis extends Axis<CrossValue> {
  /** How many groups of bars share the axis. */
  groups: number;
}

export function ticks(minimum: number, maximum: number, count = 5): number[] {
  if (minimum === maximum) return [minimum - 1, minimum, minimum + 1];
  const rawStep = (maximum - minimum) / count;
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

function numericAxis(least: number, greatest: number, origin: number, length: number): Axis<number> {
  const marks = ticks(least, greatest);
  const [start = Number.NaN, end = Number.NaN] = [marks[0], marks.at(-1)];
  const positionOf = scale(start, end, origin, length);
  if (!Number.isFinite(end - start + positionOf(least) + positionOf(greatest))) {
    throw new Error('坐标轴范围 必须是有限数值。');
  }
  const tickOf = (value: number) => ({ position: positionOf(value), label: String(Number(value.toPrecision(6))) });
  return { positionOf, ticks: marks.map(tickOf) };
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
  return numericAxis(least, greatest, plot.y + plot.height, -plot.height);
}

function categoryAxis(categories: string[], plot: Frame): CrossAxis {
  const { length } = categories;
  if (length > MAX_CATEGORIES) throw new Error('分类横轴最多支持 160 个唯一类别；更高维数据应先筛选、分面或聚合。');
  const place = scale(-0.5, Math.max(0.5, length - 0.5), plot.x, plot.width);
  const stride = Math.max(1, Math.ceil(length / Math.max(7, Math.floor(plot.width / MIN_LABEL_SPACING))));
  const shortened = (text: string) => (text.length > MAX_LABEL_CHARS ? `${text.slice(0, MAX_LABEL_CHARS - 1)}…` : text);
  const indexes = new Map(categories.map((category, index) => [category, index]));
  return {
    groups: length,
    positionOf: (x) => place(indexes.get(String(x)) ?? 0),
    ticks: categories.map((category, index) => ({
      position: place(index),
      label: index % stride === 0 || index === length - 1 ? shortened(category) : undefined,
    })),
  };
}

/** Bars stand on categories also when their x are numbers: on a scale, the first would cover the value axis. */
export function crossAxis(series: FigureSeries[], hasBars: boolean, plot: Frame): CrossAxis {
  const given = series.reduce<CrossValue[]>((all, { x }) => all.concat(x), []);
  const values = hasBars ? distinct(given) : given;
  if (!values.every(isFiniteNumber)) return categoryAxis(distinct(values.map(String)), plot);
  if (hasBars && values.length <= MAX_CATEGORIES) return categoryAxis(values.sort((a, b) => a - b).map(String), plot);
  const axis = numericAxis(Math.min(...values), Math.max(...values), plot.x, plot.width);
  return { ticks: axis.ticks, groups: values.length, positionOf: (x) => axis.positionOf(Number(x)) };
}
