/** Laying out one line of a whole GeoJSON file would block the page for seconds. */
const MAX_LINE_CHARACTERS = 2_000;

export interface DiffLine {
  text: string;
  kind?: 'added' | 'removed' | 'place';
}

const kindsBySign: Record<string, DiffLine['kind']> = { '+': 'added', '-': 'removed', '@': 'place', '\\': 'place' };

/** The names that open the diff of one file; whoever shows the diff has named the file already. */
const FILE_NAMES = /^--- .*\n\+\+\+ .*\n(?=@@)/;

/** Only before a file's first hunk are "---" and "+++" its names; inside one they are lines that begin with a sign. */
export function readDiffLines(diff: string): DiffLine[] {
  let isInHead = false;
  return diff
    .replace(FILE_NAMES, '')
    .replace(/\r?\n$/, '')
    .split(/\r?\n/)
    .map((line) => {
      if (line.startsWith('diff ')) isInHead = true;
      if (line.startsWith('@@')) isInHead = false;
      const text = line.length > MAX_LINE_CHARACTERS ? `${line.slice(0, MAX_LINE_CHARACTERS)}…` : line;
      return { text, kind: isInHead ? 'place' : kindsBySign[line.charAt(0)] };
    });
}
