// The agent's visible pointer.

import { setTimeout as sleep } from 'node:timers/promises';
import type { PagePoint, PageSize } from '../../../contracts/browser.ts';
import { clamp } from '../../../contracts/values.ts';
import type { BrowserSession } from './session.ts';

export interface PointerTarget {
  id: string;
  action: 'click' | 'type';
  label: string;
}

export const TARGET_GONE = '目标元素已失效，请重新读取当前页面。';

const PIXELS_PER_STEP = 36;
const MIN_STEPS = 8;
const MAX_STEPS = 22;
const STEP_MS = 18;
const HOLD_MS = 85;
const AFTER_RELEASE_MS = 70;

/** Fast at first, then slowing down; the last point is the target. */
export function pointerPath(start: PagePoint, target: PagePoint): PagePoint[] {
  const way = { x: target.x - start.x, y: target.y - start.y };
  const steps = clamp(Math.ceil(Math.hypot(way.x, way.y) / PIXELS_PER_STEP), MIN_STEPS, MAX_STEPS);
  return Array.from({ length: steps }, (_, index) => {
    const eased = 1 - (1 - (index + 1) / steps) ** 3;
    return { x: Math.round(start.x + eased * way.x), y: Math.round(start.y + eased * way.y) };
  });
}

/** Scrolls the target into view and moves the pointer onto it. */
export async function movePointer(session: BrowserSession, { id, action, label }: PointerTarget): Promise<PagePoint> {
  const found = await session.call<(PagePoint & PageSize) | null>('scrollToTarget', id);
  if (!found) throw new Error(TARGET_GONE);
  const { x, y, width, height } = found;
  const point = { x: clamp(x, 1, width - 2), y: clamp(y, 1, height - 2) };
  const start = session.cursor ?? { x: Math.round(width / 2), y: Math.round(height * 0.35) };
  for (const cursor of pointerPath(start, point)) {
    session.cursor = cursor;
    session.publish(action, { phase: 'moving', cursor, targetLabel: label, detail: `正在定位：${label}` });
    await Promise.all([session.page.input({ kind: 'move', ...cursor }), sleep(STEP_MS)]);
  }
  return point;
}

/** Presses on a page that the user sees, and only if the target lies under the pointer right now. Says whether it did. */
export async function pressPointer(
  session: BrowserSession,
  { id, action, label }: PointerTarget,
  point: PagePoint,
): Promise<boolean> {
  if (!session.isBound || !(await session.call<boolean>('liesAt', id, point))) return false;
  session.publish(action, { phase: 'pressing', cursor: point, targetLabel: label, detail: `正在点击：${label}` });
  await session.page.input({ kind: 'press', clickCount: 1, ...point });
  await sleep(HOLD_MS);
  await session.page.input({ kind: 'release', clickCount: 1, ...point });
  await sleep(AFTER_RELEASE_MS);
  return true;
}
