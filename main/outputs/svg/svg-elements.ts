import { type Attributes, attributeText, element, xml } from '../markup.ts';

export interface SvgTextStyle {
  size: number;
  color: string;
  weight?: number;
  lineHeight?: number;
  anchor?: 'start' | 'middle' | 'end';
  /** For lines that are indented with blanks. */
  keepsBlanks?: boolean;
}

export interface Frame {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Viewers skip a `tspan` without characters, and its line height with it. */
const EMPTY_LINE = '\u00a0';

/** `y` is the first baseline. No lines give no element. */
export function svgText(lines: string[], x: number, y: number, style: SvgTextStyle): string {
  if (lines.length === 0) return '';
  const { size, color, weight = 400, lineHeight = size * 1.35, anchor = 'start', keepsBlanks } = style;
  return element(
    'text',
    {
      x,
      y,
      fill: color,
      'font-size': size,
      'font-weight': weight,
      'text-anchor': anchor,
      'xml:space': keepsBlanks ? 'preserve' : undefined,
    },
    lines.map((line, index) => element('tspan', { x, dy: index === 0 ? 0 : lineHeight }, xml(line) || EMPTY_LINE)),
  );
}

export function svgLine(x1: number, y1: number, x2: number, y2: number, stroke: string, strokeWidth?: number): string {
  return element('line', { x1, y1, x2, y2, stroke, 'stroke-width': strokeWidth });
}

export function svgRect({ x, y, width, height }: Frame, fill: string, stroke?: string, strokeWidth?: number): string {
  return element('rect', { x, y, width, height, fill, stroke, 'stroke-width': strokeWidth });
}

interface SvgDocument {
  attributes: Attributes;
  title: string;
  description: string;
  fontFamily: string;
  /** Markup, as text or already as bytes. */
  drawing: (string | Buffer)[];
}

/** Joined as bytes: in one string, a single Chinese character would double the size of megabytes of marks. */
export function svgDocument({ attributes, title, description, fontFamily, drawing }: SvgDocument): Buffer {
  const pieces = [
    '<?xml version="1.0" encoding="UTF-8"?>',
    `<svg${attributeText({ xmlns: 'http://www.w3.org/2000/svg', ...attributes })}>`,
    element('title', {}, xml(title)),
    element('desc', {}, xml(description)),
    `<g${attributeText({ 'font-family': fontFamily })}>`,
    ...drawing,
    '</g></svg>',
  ];
  return Buffer.concat(pieces.map((piece) => (typeof piece === 'string' ? Buffer.from(piece) : piece)));
}
