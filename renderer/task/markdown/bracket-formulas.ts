// Many models write formulas in \(…\) and \[…\] rather than between dollars.

import type {} from 'micromark-extension-math';
import type {} from 'remark-parse';
import type { Processor } from 'unified';
import { fenceAfter } from './fences.ts';
import { type LinePiece, lineConstruct } from './line-construct.ts';

const INLINE_FORMULA = /^\\\(((?:\\[^)]|[^\\])+)\\\)/;
const OPENING = /^(\s*)\\\[(.*)$/;
const CLOSING = /^(.*)\\\]\s*$/;
/** Not the one of a line break with a distance: "\\[2pt]" */
const BRACKET = /(?<!\\)\\[[\]]/;

const construct = lineConstruct((rest) => {
  const tex = INLINE_FORMULA.exec(rest)?.[1];
  if (!tex?.trim()) return undefined;
  const delimiter: LinePiece['parts'][number] = ['mathTextSequence', 2];
  return { type: 'mathText', parts: [delimiter, ['mathTextData', tex.length], delimiter] };
});

export function inlineBracketFormulas(this: Processor): void {
  this.data().micromarkExtensions?.push({ text: { ['\\'.charCodeAt(0)]: construct } });
}

/** Writes \[…\] with dollars where it begins and ends its own line or lines. "\[1\]" within a sentence is a bracket. */
export function writeDisplayFormulas(text: string): string {
  if (!text.includes('\\[')) return text;
  const lines = text.split(/\r\n?|\n/);
  const written: string[] = [];
  let fence: string | undefined;
  for (let index = 0; index < lines.length; index += 1) {
    const line = lines[index] ?? '';
    const [, indent = '', first] = (!fence && OPENING.exec(line)) || [];
    const end = first === undefined ? -1 : closingLine(lines, index, first);
    if (end < 0) {
      fence = fenceAfter(line, fence);
      written.push(line);
      continue;
    }
    const body = [`${first}`, ...lines.slice(index + 1, end + 1)];
    body.push(CLOSING.exec(body.pop() ?? '')?.[1] ?? '');
    written.push(`${indent}$$`, ...body.filter((part) => part.trim()), `${indent}$$`);
    index = end;
  }
  return written.join('\n');
}

/** The line that ends the formula begun on line `start`, if it is the next line with such a bracket. */
function closingLine(lines: readonly string[], start: number, first: string): number {
  for (let index = start; index < lines.length; index += 1) {
    const line = index === start ? first : (lines[index] ?? '');
    const bracket = line.search(BRACKET);
    if (bracket >= 0) return CLOSING.exec(line)?.[1]?.length === bracket ? index : -1;
  }
  return -1;
}
