import { distinct } from '../../../contracts/values.ts';

const BEGINS_WITH_DIGIT = /^\d/;
const COLLATOR = new Intl.Collator('zh-CN', { numeric: true });

/** By the leading number first: piece by piece, 0.5 would come before 0.25. */
function compareNumbered(a: string, b: string): number {
  return Number.parseFloat(a) - Number.parseFloat(b) || COLLATOR.compare(a, b);
}

/**
 * One order that agrees with each of the given ones. What they leave open is settled by the leading numbers, else by
 * first appearance, and so is everything when they contradict one another.
 */
export function mergeOrders(orders: string[][]): string[] {
  const byAppearance = distinct(orders.flat());
  let open = orders.map((order) => distinct(order));
  const merged: string[] = [];
  while (merged.length < byAppearance.length) {
    const heads = distinct(open.flatMap((order) => order.slice(0, 1)));
    const free = heads.filter((head) => open.every((order) => order.indexOf(head) <= 0));
    const [first] = free.sort((a, b) => byAppearance.indexOf(a) - byAppearance.indexOf(b));
    if (first === undefined) return byAppearance;
    const numbered = free.filter((label) => BEGINS_WITH_DIGIT.test(label)).sort(compareNumbered);
    const next = (numbered.includes(first) && numbered[0]) || first;
    merged.push(next);
    open = open.map((order) => (order[0] === next ? order.slice(1) : order));
  }
  return merged;
}
