// The fewest lines to leave out and to take in on the way from one text to another, after Myers' greedy algorithm.

/** Lines that are replaced by others, by nothing, or that come in anew. The indexes count the old and the new lines. */
export interface LineEdit {
  oldFrom: number;
  newFrom: number;
  removed: number;
  added: number;
}

/** How many old lines are passed on each diagonal: the old index less the new one. */
type Furthest = ReadonlyMap<number, number>;

/** Absent if more than `maximum` lines differ. */
export function lineEdits(before: string[], after: string[], maximum: number): LineEdit[] | undefined {
  const trace: Furthest[] = [];
  let furthest: Furthest = new Map([[1, 0]]);
  for (let steps = 0; steps <= maximum; steps += 1) {
    const reached = new Map<number, number>();
    for (let diagonal = -steps; diagonal <= steps; diagonal += 2) {
      let oldIndex = afterStep(furthest, diagonal);
      while (oldIndex < before.length && before[oldIndex] === after[oldIndex - diagonal]) oldIndex += 1;
      if (oldIndex >= before.length && oldIndex - diagonal >= after.length) {
        return editsAlong(trace, before.length, after.length);
      }
      reached.set(diagonal, oldIndex);
    }
    trace.push(reached);
    furthest = reached;
  }
  return undefined;
}

/** A step takes in a new line, coming from the diagonal above, or leaves out an old one, from the diagonal below. */
function afterStep(furthest: Furthest, diagonal: number): number {
  return Math.max(furthest.get(diagonal + 1) ?? 0, (furthest.get(diagonal - 1) ?? -1) + 1);
}

function editsAlong(trace: readonly Furthest[], oldLength: number, newLength: number): LineEdit[] {
  const edits: LineEdit[] = [];
  let [oldIndex, newIndex] = [oldLength, newLength];
  for (const furthest of trace.toReversed()) {
    const diagonal = oldIndex - newIndex;
    const stepEnd = afterStep(furthest, diagonal);
    // Equal lines lie between this step and the one after it.
    if (stepEnd < oldIndex || edits.length === 0) {
      edits.unshift({ oldFrom: stepEnd, newFrom: stepEnd - diagonal, removed: 0, added: 0 });
    }
    const edit = edits[0]!;
    if (stepEnd === furthest.get(diagonal + 1)) {
      edit.added += 1;
      edit.newFrom -= 1;
    } else {
      edit.removed += 1;
      edit.oldFrom -= 1;
    }
    [oldIndex, newIndex] = [edit.oldFrom, edit.newFrom];
  }
  return edits;
}
