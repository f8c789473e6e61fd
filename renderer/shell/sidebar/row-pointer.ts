import { type MouseEvent, useState } from 'react';
import { boxAt, type Placement, placeBelow, pointerPosition } from '../../kit/kit.ts';

/** Where a row's menu stands after a right click; nothing while it is closed. */
export function useContextPlacement() {
  const [open, setOpen] = useState<{ place: Placement }>();
  return {
    place: open?.place,
    close: () => setOpen(undefined),
    onContextMenu: (event: MouseEvent) => {
      event.preventDefault();
      setOpen({ place: placeBelow(boxAt(pointerPosition(event))) });
    },
  };
}

/** A click on a button in a row, or in a menu that such a button has opened, is no click on the row. */
export function isClickOnRow({ target, currentTarget }: MouseEvent): boolean {
  return target instanceof Element && currentTarget.contains(target) && !target.closest('button');
}
