// The pointer has to be well into the other row before two change places, or they would flutter back and forth.
const DOWNWARD_SHARE = 0.62;
const UPWARD_SHARE = 0.38;

/** The new order, or nothing while it stays. `share` is how far down the hovered row the pointer stands, from 0 to 1. */
export function reorderByPointer(
  keys: string[],
  draggedKey: string,
  hoveredKey: string,
  share: number,
): string[] | undefined {
  const from = keys.indexOf(draggedKey);
  const to = keys.indexOf(hoveredKey);
  if (from < 0 || to < 0 || from === to) return undefined;
  if (from < to ? share < DOWNWARD_SHARE : share > UPWARD_SHARE) return undefined;
  return keys.toSpliced(from, 1).toSpliced(to, 0, draggedKey);
}
