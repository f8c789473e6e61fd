// The data of a chart. Up to 20,000 points pass here, so the markup is written directly: it holds only numbers and
// checked colours.

import { setImmediate } from 'node:timers/promises';
import type { Axis, CrossAxis } from './figure-axes.ts';
import type { Figure, FigureSeries } from './figure-input.ts';
import type { Frame } from './svg-elements.ts';

export interface Plot extends Frame {
  across: CrossAxis;
  up: Axis<number>;
}

const GROUP_SHARE = 0.72;
const HALF_CAP = 5;
/** An error bar in its bar's own colour would vanish where it crosses the bar. */
const ERROR_ON_BAR = '#1D2920';
/** About 500 marks. Between two batches the event loop gets its turn. */
const BATCH_CHARS = 65_536;

function bar(x: number, y: number, zero: number, slotWidth: number, color: string): string {
  const place = `x="${x - 0.43 * slotWidth}" y="${Math.min(y, zero)}"`;
  const size = `width="${Math.max(1, 0.86 * slotWidth)}" height="${Math.max(1, Math.abs(zero - y))}"`;
  return `<rect ${place} ${size} rx="2" fill="${color}" fill-opacity="0.84"/>`;
}

function errorBar(x: number, top: number, bottom: number, color: string): string {
  const line = (x1: number, y1: number, x2: number, y2: number) =>
    `<line x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}"/>`;
  const cap = (y: number) => line(x - HALF_CAP, y, x + HALF_CAP, y);
  return `<g stroke="${color}" stroke-width="1.4">${line(x, top, x, bottom)}${cap(top)}${cap(bottom)}</g>`;
}

function marker(x: number, y: number, color: string): string {
  return `<circle cx="${x}" cy="${y}" r="4.3" fill="#FFFFFF" stroke="${color}" stroke-width="2"/>`;
}

/** Through the points in their given order. */
function polyline({ x, y, color }: FigureSeries, { across, up }: Plot): string {
  const pairs = x.map((value, index) => `${across.positionOf(value)},${up.positionOf(y[index] ?? 0)}`).join(' ');
  const look = `fill="none" stroke="${color}" stroke-width="2.2" stroke-linejoin="round" stroke-linecap="round"`;
  return `<polyline points="${pairs}" ${look}/>`;
}

export async function seriesMarks(figure: Figure, series: FigureSeries, index: number, plot: Plot): Promise<Buffer[]> {
  const { across, up } = plot;
  const { color } = series;
  const hasBars = figure.chartType === 'bar';
  const slotWidth = ((plot.width / across.groups) * GROUP_SHARE) / figure.series.length;
  // An error bar belongs on its own bar, not in the middle of the group.
  const offset = hasBars ? (index - (figure.series.length - 1) / 2) * slotWidth : 0;
  const zero = up.positionOf(0);

  const batches: Buffer[] = [];
  let marks = figure.chartType === 'line' ? polyline(series, plot) : '';
  for (let point = 0; point < series.x.length; point++) {
    const measured = series.y[point] ?? 0;
    const error = series.error[point] ?? Number.NaN;
    const x = across.positionOf(series.x[point] ?? 0) + offset;
    const y = up.positionOf(measured);
    if (hasBars) marks += bar(x, y, zero, slotWidth, color);
    if (error >= 0) {
      const [top, bottom] = [up.positionOf(measured + error), up.positionOf(measured - error)];
      marks += errorBar(x, top, bottom, hasBars ? ERROR_ON_BAR : color);
    }
    if (!hasBars) marks += marker(x, y, color);
    if (marks.length >= BATCH_CHARS) {
      batches.push(Buffer.from(marks, 'latin1'));
      marks = '';
      await setImmediate();
    }
  }
  return [...batches, Buffer.from(marks, 'latin1')];
}
