/*
 * Remembers for each page column the y at which the next panel may start, and turns measured
 * panels into positions. Each placement moves these marks down, so the result depends on the order
 * of the calls, and contentBottom is final only after the last panel.
 */
import { isAbsent } from '../fields.ts';
import type { PosterPage } from './poster-page.ts';
import type { Panel } from './poster-panel.ts';
import { type PosterSection, sectionName, wholeNumber } from './poster-section-input.ts';

/** Fills the columns in the order of the sections: each goes where it starts highest, below all that it covers. */
export class PosterColumns {
  readonly #nextFree: number[];

  constructor(
    private readonly page: PosterPage,
    top: number,
    private readonly lowestPoint: number,
  ) {
    this.#nextFree = Array.from({ length: page.columns }, () => top);
  }

  get contentBottom(): number {
    // Each mark already includes the gap below its panel, which the last panel doesn't need.
    return Math.max(...this.#nextFree) - this.page.gap;
  }

  place({ section, height }: Panel): { x: number; y: number } {
    const { margin, columnWidth, gap, pageSize } = this.page;
    const start = this.#startColumn(section);
    const y = this.#topAt(start, section.span);
    const excess = Math.ceil(y + height - this.lowestPoint);
    if (excess > 0) {
      throw new Error(
        `海报板块“${section.heading}”超出 ${pageSize} 页面容量 ${excess} 个版面单位；请减少正文、缩小图件高度或调整 columnSpan。`,
      );
    }
    this.#nextFree.fill(y + height + gap, start, start + section.span);
    return { x: margin + start * (columnWidth + gap), y };
  }

  #topAt(start: number, span: number): number {
    return Math.max(...this.#nextFree.slice(start, start + span));
  }

  #startColumn({ column, span, number }: PosterSection): number {
    const { columns } = this.page;
    if (isAbsent(column)) {
      // With column tops 100, 300 and 200 and a span of 2, both possible starts give 300; indexOf
      // then takes the leftmost.
      const tops = Array.from({ length: columns - span + 1 }, (_, start) => this.#topAt(start, span));
      return tops.indexOf(Math.min(...tops));
    }
    const start = wholeNumber(column, number, 'column') - 1;
    if (start < 0 || start + span > columns)
      throw new Error(`${sectionName(number)}指定的 column 超出 ${columns} 栏版面。`);
    return start;
  }
}
