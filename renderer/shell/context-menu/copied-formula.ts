// A drawn formula means nothing as plain text: "1.2×10³" would be copied as "1.2×103", a fraction upside down. Its hidden
// MathML tells what stands where.

interface FormulaPiece {
  text: string;
  place?: 'sub' | 'sup';
}

/**
 * Gives the place of each child by its index. The first child is the base and stays on the line,
 * so `msubsup` reads as base, lowered part, raised part.
 */
const SCRIPTS: Record<string, FormulaPiece['place'][]> = {
  msub: [undefined, 'sub'],
  msup: [undefined, 'sup'],
  msubsup: [undefined, 'sub', 'sup'],
};
const TEXT = new Set(['mi', 'mn', 'mo', 'mtext']);
const GROUPS = new Set(['mrow', 'mstyle', 'mpadded']);
/**
 * Prime characters are drawn raised already, so `readPieces` takes them out of their superscript:
 * x′ stays x′ and does not become x^′.
 */
const PRIMES = /^[′″‴]+$/;
/** Needs no brackets behind ^ or _. */
const PLAIN_SCRIPT = /^(?:[+−-]?[\p{L}\p{N}.]+[+−-]?|[^\p{L}\p{N}])$/u;

/** Nothing for a formula that text with raised and lowered parts can't tell. */
function readPieces(node: Element, place?: FormulaPiece['place']): FormulaPiece[] | undefined {
  const name = node.localName;
  if (name === 'mspace') return [{ text: ' ', place }];
  if (TEXT.has(name)) {
    // Turns the invisible function-application sign (U+2061) and every kind of white space into an
    // ordinary space.
    const text = (node.textContent ?? '').replace(/[\u2061\s]/g, ' ');
    return [{ text, place: PRIMES.test(text) ? undefined : place }];
  }
  const places = SCRIPTS[name];
  // A script is accepted only on the base line. In x^{y^2} the inner `msup` is reached with place
  // `sup`, so the whole formula is given up. Elements in neither table, such as `mfrac`, end the
  // same way.
  if (!(places ? !place : GROUPS.has(name))) return undefined;
  const pieces: FormulaPiece[] = [];
  for (const [index, child] of [...node.children].entries()) {
    // An inherited place wins, so everything in a raised group is raised. In 10^{n+1} the `mrow`
    // receives `sup` and hands it to n, + and 1.
    const read = readPieces(child, place ?? places?.[index]);
    if (!read) return undefined;
    pieces.push(...read);
  }
  return pieces;
}

/**
 * Merges neighbours with the same place: 1.2, × and 10 become one piece, followed by a raised 3.
 * Pieces are copied before text is added, so the input stays as it was.
 */
function joinPieces(pieces: FormulaPiece[]): FormulaPiece[] {
  const joined: FormulaPiece[] = [];
  for (const piece of pieces) {
    const last = joined.at(-1);
    if (last && last.place === piece.place) last.text += piece.text;
    else joined.push({ ...piece });
  }
  return joined;
}

function formulaPieces(formula: Element): FormulaPiece[] {
  // The first child of `semantics` is the formula's structure and the second its source text. The
  // source stands in when the structure can't be told in pieces.
  const [content, source] = formula.querySelector('semantics')?.children ?? [];
  const pieces = content && readPieces(content);
  return pieces ? joinPieces(pieces) : [{ text: (source ?? formula).textContent ?? '' }];
}

export function formulaNodes(formula: Element): Node[] {
  return formulaPieces(formula).map(({ text, place }) => {
    if (!place) return document.createTextNode(text);
    const script = document.createElement(place);
    script.textContent = text;
    return script;
  });
}

export function formulaText(formula: Element): string {
  return formulaPieces(formula)
    .map(({ text, place }, index, pieces) => {
      if (!place) return text;
      const next = pieces[index + 1];
      // A digit following on the line would run into the script: a raised 3 before 5 would read
      // ^35, so it is written ^(3)5. A script of several terms, such as n+1, fails `PLAIN_SCRIPT`
      // and gets brackets too, while −1 and 2− do not.
      const isPlain = PLAIN_SCRIPT.test(text) && (next?.place || !/^\d/.test(next?.text ?? ''));
      return `${place === 'sup' ? '^' : '_'}${isPlain ? text : `(${text})`}`;
    })
    .join('');
}
