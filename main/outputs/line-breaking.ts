type Measure = (text: string) => number;

const OPENING = '（［｛〈《「『【〔“‘';
const CLOSING = '，。、；：？！）］｝〉》」』】〕”…％';

/** A run of blanks, or a Han character or a word with the punctuation that must not be parted from it. */
const TOKEN = new RegExp(
  `\\s+|[${OPENING}]*(?:\\p{sc=Han}[,.;:!?)\\]’]*|[^\\s\\p{sc=Han}${OPENING}${CLOSING}]+)[${CLOSING}]*|[${OPENING}]+|.`,
  'gu',
);

/** The width of a text in which a character beyond Latin-1 counts `wide` and any other `narrow`. */
export function measureBy(wide: number, narrow: number): Measure {
  return (text) => {
    let width = 0;
    for (const character of text) width += character > '\xff' ? wide : narrow;
    return width;
  };
}

/** In ems. */
export const textWidthUnits = measureBy(1, 0.56);

function* tokensOf(paragraph: string, maximumUnits: number, measure: Measure): Generator<string> {
  for (const [token] of paragraph.matchAll(TOKEN)) {
    if (measure(token) > maximumUnits && token.trim()) yield* token;
    else yield token;
  }
}

function wrapParagraph(paragraph: string, maximumUnits: number, measure: Measure): string[] {
  const lines: string[] = [];
  let line = '';
  let width = 0;
  for (const token of tokensOf(paragraph, maximumUnits, measure)) {
    if (line && width + measure(token) > maximumUnits) {
      lines.push(line.trimEnd());
      line = token.trimStart();
      width = measure(line);
    } else {
      line += token;
      width += measure(token);
    }
  }
  return line || !paragraph ? [...lines, line] : lines;
}

/** Lines break at blanks and beside Han characters. Other words and numbers stay whole unless wider than a line. */
export function wrapText(text: string, maximumUnits: number, measure = textWidthUnits): string[] {
  return text.split(/\r?\n/).flatMap((paragraph) => wrapParagraph(paragraph, maximumUnits, measure));
}
