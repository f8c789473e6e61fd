import type { Task } from '../../../contracts/task.ts';
import type { ProviderContinuation, StoreData } from './store-data.ts';

const INDENT = '  ';

/** The indented text of a value that stands `depth` levels deep in a document. */
function jsonAtDepth(value: unknown, depth: number): Buffer {
  // Nesting the value lets the serialiser do the indenting, which is far cheaper than a second pass over the text.
  let nested = value;
  for (let level = 0; level < depth; level++) nested = [nested];
  const openingBytes = depth * (depth + 3);
  const closingBytes = depth * (depth + 1);
  const bytes = Buffer.from(JSON.stringify(nested, null, INDENT));
  return bytes.subarray(openingBytes, bytes.length - closingBytes);
}

function enclose([opening, closing]: '[]' | '{}', members: Buffer[][], depth: number): Buffer[] {
  if (members.length === 0) return [Buffer.from(`${opening}${closing}`)];
  const lineBreak = `\n${INDENT.repeat(depth + 1)}`;
  const separator = Buffer.from(`,${lineBreak}`);
  const chunks = members.flatMap((member) => [separator, ...member]);
  chunks[0] = Buffer.from(`${opening}${lineBreak}`);
  chunks.push(Buffer.from(`\n${INDENT.repeat(depth)}${closing}`));
  return chunks;
}

function listChunks<T>(items: T[], depth: number, textOf: (item: T) => Buffer): Buffer[] {
  const members = items.map((item) => [textOf(item)]);
  return enclose('[]', members, depth);
}

function objectChunks<T>(entries: [string, T][], depth: number, chunksOf: (value: T, key: string) => Buffer[]) {
  const members = entries.map(([key, value]) => [Buffer.from(`${JSON.stringify(key)}: `), ...chunksOf(value, key)]);
  return enclose('{}', members, depth);
}

/**
 * The bytes of `JSON.stringify(data, null, 2)` in chunks. The text of each task and of each continuation is kept, so
 * a change serialises only what it touched.
 */
export class DocumentText {
  private readonly kept = new WeakMap<Task | ProviderContinuation, Buffer>();

  forget(task: Task): void {
    this.kept.delete(task);
  }

  ofTask(task: Task): Buffer {
    return this.keptText(task, 2);
  }

  ofDocument(data: StoreData): Buffer[] {
    return objectChunks<unknown>(Object.entries(data), 0, (value, key) => {
      if (key === 'tasks') return listChunks(data.tasks, 1, (task) => this.ofTask(task));
      if (key !== 'responseContinuations') return [jsonAtDepth(value, 1)];
      return objectChunks(Object.entries(data.responseContinuations), 1, (records) =>
        listChunks(records, 2, (record) => this.keptText(record, 3)),
      );
    });
  }

  private keptText(record: Task | ProviderContinuation, depth: number): Buffer {
    const text = this.kept.get(record) ?? jsonAtDepth(record, depth);
    this.kept.set(record, text);
    return text;
  }
}
