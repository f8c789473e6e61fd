import { useMemo } from 'react';
import { classNames } from '../../kit/kit.ts';
import { useDrawnSlices } from '../pieces/pieces.ts';

/** Whole lines where they fit, else as much of one line as the page lays out at once. */
const TEXT_SLICE = /[^]{1,6000}(?:\n|$)|[^]{1,6000}/gu;

/** Each line of a table's text stays one line. */
export function PlainText({ text, isTable = false }: { text: string; isTable?: boolean }) {
  const slices = useMemo(() => text.match(TEXT_SLICE) ?? [], [text]);
  return (
    <pre className={classNames('file-text', isTable && 'table-lines')}>
      {slices.slice(0, useDrawnSlices(slices.length)).map((slice, index) => (
        <span key={index} className="document-slice">
          {slice}
        </span>
      ))}
    </pre>
  );
}
