import type { Task } from '../../../contracts/task.ts';
import { jsonAtDepth, listChunks, objectChunks } from './json-chunks.ts';
import { ListText } from './list-text.ts';
import type { ProviderContinuation, StoreData } from './store-data.ts';

/** A task with fewer messages and activities is quickly serialised whole. */
const LONG_TASK_ROWS = 200;

/**
 * The bytes of `JSON.stringify(data, null, 2)` in chunks. The text of each task and of each continuation is kept, so
 * a change serialises only the task that it touched, and of a long task only the rows that differ.
 */
export class DocumentText {
  private readonly kept = new WeakMap<Task | ProviderContinuation, Buffer[]>();
  /** By member, for the long tasks that have changed since the load: most never do, and stay one chunk. */
  private readonly longLists = new WeakMap<Task, Map<string, ListText>>();

  forget(task: Task): void {
    this.kept.delete(task);
    const isLong = task.messages.length + task.activities.length >= LONG_TASK_ROWS;
    if (isLong && !this.longLists.has(task)) this.longLists.set(task, new Map());
  }

  ofTask(task: Task): readonly Buffer[] {
    return this.keptText(task, () => this.serialiseTask(task));
  }

  ofTasks(tasks: Task[]): Buffer[] {
    return listChunks(tasks, 1, (task) => this.ofTask(task));
  }

  ofDocument(data: StoreData): Buffer[] {
    return objectChunks<unknown>(Object.entries(data), 0, (value, key) => {
      if (key === 'tasks') return this.ofTasks(data.tasks);
      if (key !== 'responseContinuations') return [jsonAtDepth(value, 1)];
      return objectChunks(Object.entries(data.responseContinuations), 1, (records) =>
        listChunks(records, 2, (record) => this.keptText(record, () => [jsonAtDepth(record, 3)])),
      );
    });
  }

  private serialiseTask(task: Task): Buffer[] {
    const lists = this.longLists.get(task);
    if (!lists) return [jsonAtDepth(task, 2)];
    const members = Object.entries(task).filter(([, value]) => value !== undefined);
    return objectChunks<unknown>(members, 2, (value, key) => {
      if (!Array.isArray(value)) return [jsonAtDepth(value, 3)];
      const list = lists.get(key) ?? new ListText(3);
      lists.set(key, list);
      return listChunks(list.blocksOf(value), 3, (block) => [block]);
    });
  }

  private keptText(record: Task | ProviderContinuation, serialise: () => Buffer[]): Buffer[] {
    const text = this.kept.get(record) ?? serialise();
    this.kept.set(record, text);
    return text;
  }
}
