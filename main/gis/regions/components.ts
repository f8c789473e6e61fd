/*
 * Labels the connected components of a pixel mask. The first pass goes row by row, gives each
 * selected pixel a provisional label from its already visited neighbours, and records in a
 * union-find which labels belong together. The second pass replaces them with consecutive numbers.
 * Both passes write to the same array, so its values mean nothing outside until the second is
 * done.
 */
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';

export type Connectivity = 4 | 8;

export interface PixelMask {
  width: number;
  height: number;
  /** 1 for a selected pixel. */
  selected: Uint8Array;
}

export interface Components {
  /** 0 for an unselected pixel; components count from 1 in the order of their first pixels. */
  labels: Int32Array;
  count: number;
}

/** Union by rank, with path compression. */
function createUnionFind(size: number) {
  // One slot more than there are pixels, because labels start at 1 and 0 stands for no label.
  const parents = new Int32Array(size + 1);
  const ranks = new Uint8Array(size + 1);

  function find(label: number): number {
    let root = label;
    while (parents[root] !== root) root = parents[root]!;
    // Hangs each label on the walked path directly under the root. With 3 under 2 and 2 under 1,
    // find(3) leaves both 3 and 2 under 1.
    for (let walked = label; walked !== root; ) {
      const next = parents[walked]!;
      parents[walked] = root;
      walked = next;
    }
    return root;
  }

  function union(left: number, right: number): number {
    const first = find(left);
    const second = find(right);
    if (first === second) return first;
    if (ranks[first]! < ranks[second]!) return (parents[first] = second);
    if (ranks[first] === ranks[second]) ranks[first]!++;
    return (parents[second] = first);
  }

  return { find, union, make: (label: number) => (parents[label] = label) };
}

/** One pass joins each pixel to its labelled neighbours, a second one numbers the sets. */
export function labelComponents(
  { width, height, selected }: PixelMask,
  connectivity: Connectivity,
  signal?: StopSignal,
): Components {
  const labels = new Int32Array(selected.length);
  const sets = createUnionFind(selected.length);
  // A 0 is never passed to the sets: join(0, 5) is 5, and join(0, 0) stays 0, which asks for a new
  // label.
  const join = (label: number, other: number) => (label && other ? sets.union(label, other) : label || other);
  let provisional = 0;
  for (let row = 0; row < height; row++) {
    throwIfStopped(signal);
    for (let column = 0, at = row * width; column < width; column++, at++) {
      if (!selected[at]) continue;
      // Without the column check, the first pixel of a row would join the last one of the row
      // above.
      const left = column > 0 ? labels[at - 1]! : 0;
      const up = row > 0 ? labels[at - width]! : 0;
      const upLeft = row > 0 && column > 0 ? labels[at - width - 1]! : 0;
      // Neighbours that touch each other have been joined already.
      let label = upLeft ? left || up : join(left, up);
      // The upper right pixel matters only when the one above is unselected; otherwise those two
      // were joined in the previous row.
      if (connectivity === 8 && !up && row > 0) {
        label = join(label || upLeft, column + 1 < width ? labels[at - width + 1]! : 0);
      }
      labels[at] = label || sets.make(++provisional);
    }
  }

  const numbers = new Int32Array(provisional + 1);
  let count = 0;
  for (let at = 0; at < labels.length; at++) {
    const label = labels[at]!;
    // The number is stored under the root and under the label itself, so find runs once for each
    // provisional label.
    if (label) labels[at] = numbers[label] ||= numbers[sets.find(label)] ||= ++count;
  }
  return { labels, count };
}
