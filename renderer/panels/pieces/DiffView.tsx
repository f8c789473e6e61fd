/*
 * Splits a diff into lines and draws them in slices, of which only the first few may be there at a
 * time. Because `slices` and `Lines` are memoised, drawing a further slice leaves the earlier ones
 * alone.
 */
import { memo, useMemo } from 'react';
import { type DiffLine, readDiffLines } from './diff-lines.ts';
import { inSlices, useDrawnSlices } from './use-slices.ts';

const LINES_A_SLICE = 400;

const Lines = memo(({ lines }: { lines: DiffLine[] }) =>
  lines.map(({ text, kind }, index) => (
    <span key={index} className={kind}>
      {text || ' '}
    </span>
  )),
);

function SlicedLines({ diff }: { diff: string }) {
  const slices = useMemo(() => inSlices(readDiffLines(diff), LINES_A_SLICE), [diff]);
  return slices.slice(0, useDrawnSlices(slices.length)).map((lines, index) => <Lines key={index} lines={lines} />);
}

/** A unified diff, line by line. */
export function DiffView({ diff }: { diff: string }) {
  // The text is also the key, so another diff mounts `SlicedLines` anew and its count of drawn
  // slices starts over.
  return (
    <pre className="diff">
      <SlicedLines key={diff} diff={diff} />
    </pre>
  );
}
