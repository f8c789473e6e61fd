// Reordering the queue by hand: a ghost follows the pointer while the rows slide around the gap that it has left.

import { type PointerEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import {
  type Box,
  isSameList,
  measureBox,
  motionAllowed,
  type Point,
  pointerPosition,
  startPointerDrag,
  useStableCallback,
} from '../../kit/kit.ts';
import type { FollowUpActions } from './follow-up-actions.ts';

const EASING = 'cubic-bezier(.22,1,.36,1)';
const SLIDE_MS = 230;
const LANDING_MS = 155;
const LIFTED_SCALE = 1.012;
const MIN_SLIDE_PX = 0.5;
const MAX_EDGE_BAND_PX = 32;
const EDGE_BAND_SHARE = 0.24;
const EDGE_SCROLL_DIVISOR = 4;

/**
 * The press records the row's box and the current order, each frame moves the ghost and may change
 * `previewOrder`, and the release lands the ghost and hands over the order. `previewOrder` stays
 * until the callback given to `reorder` runs, so that the rows need not jump back to the old order
 * meanwhile.
 */
export function useFollowUpDrag(listRef: RefObject<HTMLElement | null>, onReorder: FollowUpActions['reorder']) {
  const ghostRef = useRef<HTMLDivElement>(null);
  const [dragged, setDragged] = useState<{ id: string; box: Box }>();
  const [previewOrder, setPreviewOrder] = useState<string[]>();
  const reorder = useStableCallback(onReorder);
  useSlidingRows(listRef, previewOrder, dragged?.id);

  const startFollowUpDrag = (press: PointerEvent, id: string) => {
    const list = listRef.current;
    const rows = rowsOf(list);
    const row = rows.get(id);
    if (!list || !row || dragged || press.button !== 0) return;
    const box = measureBox(row);
    const pressY = pointerPosition(press).top;
    // A local variable, since the handlers below belong to the render of the press and would see a
    // stale `previewOrder`.
    let order = [...rows.keys()];
    setDragged({ id, box });
    setPreviewOrder(order);

    const trackFollowUpDrag = ({ top: shift }: Point) => {
      if (ghostRef.current) ghostRef.current.style.transform = `translateY(${shift}px) scale(${LIFTED_SCALE})`;
      // Scrolling comes first, because the target place is worked out from the new scrollTop.
      scrollNearEdges(list, pressY + shift);
      const next = orderWithRowAt(list, order, id, pressY + shift);
      if (isSameList(next, order)) return;
      order = next;
      setPreviewOrder(next);
    };
    const land = () => {
      const ghost = ghostRef.current;
      if (ghost && row.isConnected) {
        ghost.classList.add('landing');
        ghost.style.transform = `translateY(${measureBox(row).top - box.top}px)`;
      }
      const finish = () => {
        setDragged(undefined);
        reorder(order, () => setPreviewOrder(undefined));
      };
      setTimeout(finish, motionAllowed() ? LANDING_MS : 0);
    };
    startPointerDrag(press, {
      bodyClass: 'sorting-follow-ups',
      onFrame: trackFollowUpDrag,
      onEnd: (offset) => {
        // The last order has to be in the DOM before `land` measures where the row now lies.
        flushSync(() => trackFollowUpDrag(offset));
        land();
      },
    });
  };

  return { dragged, previewOrder, ghostRef, startFollowUpDrag };
}

function rowsOf(list: HTMLElement | null): Map<string, HTMLElement> {
  const rows = list?.querySelectorAll<HTMLElement>(':scope > [data-message-id]') ?? [];
  return new Map(Array.from(rows, (row) => [row.dataset.messageId ?? '', row]));
}

/**
 * The step grows as the pointer nears an edge and goes on growing beyond it. In a list 200 px high
 * the band is min(32, 48) = 32 px; a pointer 10 px below the top scrolls up by ceil(22 / 4) = 6
 * px.
 */
function scrollNearEdges(list: HTMLElement, pointerY: number): void {
  const { top, bottom, height } = measureBox(list);
  const band = Math.min(MAX_EDGE_BAND_PX, EDGE_BAND_SHARE * height);
  if (pointerY < top + band) list.scrollTop -= Math.ceil((top + band - pointerY) / EDGE_SCROLL_DIVISOR);
  if (pointerY > bottom - band) list.scrollTop += Math.ceil((pointerY - (bottom - band)) / EDGE_SCROLL_DIVISOR);
}

/** Rows count where they belong, not where a slide shows them, or the order would flutter. */
function orderWithRowAt(list: HTMLElement, order: readonly string[], id: string, pointerY: number): string[] {
  const rows = rowsOf(list);
  const y = pointerY - measureBox(list).top + list.scrollTop;
  const others = order.filter((other) => other !== id);
  // The row goes before the first other row whose middle lies below the pointer, or to the end if
  // there is none. With A, B and C each 40 px high from 0, dragging A to y = 70 passes B's middle
  // at 60 but not C's at 100, which gives B, A, C.
  const before = others.findIndex((other) => {
    const row = rows.get(other);
    return row !== undefined && row.offsetTop + row.offsetHeight / 2 > y;
  });
  return others.toSpliced(before < 0 ? others.length : before, 0, id);
}

function useSlidingRows(listRef: RefObject<HTMLElement | null>, order: string[] | undefined, draggedId?: string): void {
  const lastTops = useRef(new Map<string, number>());
  useLayoutEffect(() => {
    if (!order) return lastTops.current.clear();
    for (const [id, row] of rowsOf(listRef.current)) {
      // A row that moved from 80 to 40 gets a shift of 40 and slides from its old place to the new
      // one. A row seen for the first time has no earlier top, so its shift is 0.
      const shift = (lastTops.current.get(id) ?? row.offsetTop) - row.offsetTop;
      lastTops.current.set(id, row.offsetTop);
      if (id === draggedId || Math.abs(shift) <= MIN_SLIDE_PX || !motionAllowed()) continue;
      row.animate({ transform: [`translateY(${shift}px)`, 'none'] }, { duration: SLIDE_MS, easing: EASING });
    }
  }, [listRef, order, draggedId]);
}
