import type { FollowUpMessage, Task } from '../../../contracts/task.ts';
import { isSteeringMessage } from '../../kit/kit.ts';

/** The queue without the messages that were handed to the running turn; the conversation shows those. */
export function visiblePending(task: Task): FollowUpMessage[] {
  return (task.pendingMessages ?? []).filter((message) => !isSteeringMessage(task, message));
}

/**
 * The full order for a new order of the visible messages: steering messages keep their places. Messages that came or
 * went since the order was taken are added at the end or left out, as the store accepts only a permutation.
 */
export function mergeFollowUpOrder(task: Task, order: readonly string[]): string[] {
  const visibleIds = inOrder(visiblePending(task), order).map(({ id }) => id);
  return (task.pendingMessages ?? []).map((message) =>
    isSteeringMessage(task, message) ? message.id : (visibleIds.shift() ?? message.id),
  );
}

export function inOrder(messages: readonly FollowUpMessage[], order: readonly string[]): FollowUpMessage[] {
  const place = ({ id }: FollowUpMessage) => (order.includes(id) ? order.indexOf(id) : order.length);
  return messages.toSorted((left, right) => place(left) - place(right));
}
