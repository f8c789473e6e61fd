import { useMemo } from 'react';
import { useDrawnSlices } from '../pieces/pieces.ts';

/** Whole lines where they fit, else as much of one line as the page lays out at once. */
const TEXT_SLICE = /[^]{1,6000}(?:\n|$)|[^]{1,6000}/gu;

export function PlainText({ text }: { text: string }) {
  const slices = useMemo(() => text.match(TEXT_SLICE) ?? [], [text]);
  return (
    <pre className="file-text">
      {slices.slice(0, useDrawnSlices(slices.length)).map((slice, index) => (
        <span key={index} className="document-slice">
          {slice}
        </span>
      ))}
    </pre>
  );
}
