// The bytes of `JSON.stringify(value, null, 2)`, put together from the texts of the value's parts.

const INDENT = '  ';

/** The indented text of a value that stands `depth` levels deep in a document. */
export function jsonAtDepth(value: unknown, depth: number): Buffer {
  // Nesting the value lets the serialiser do the indenting, which is far cheaper than a second pass over the text.
  let nested = value;
  for (let level = 0; level < depth; level++) nested = [nested];
  const openingBytes = depth * (depth + 3);
  const closingBytes = depth * (depth + 1);
  const bytes = Buffer.from(JSON.stringify(nested, null, INDENT));
  return bytes.subarray(openingBytes, bytes.length - closingBytes);
}

/** The text of a list that is not empty, from the start of its first row to the end of its last. */
export function rowsAtDepth(rows: unknown[], depth: number): Buffer {
  return jsonAtDepth(rows, depth).subarray(
    `[\n${INDENT.repeat(depth + 1)}`.length,
    -`\n${INDENT.repeat(depth)}]`.length,
  );
}

function enclose([opening, closing]: '[]' | '{}', members: (readonly Buffer[])[], depth: number): Buffer[] {
  if (members.length === 0) return [Buffer.from(`${opening}${closing}`)];
  const lineBreak = `\n${INDENT.repeat(depth + 1)}`;
  const separator = Buffer.from(`,${lineBreak}`);
  const chunks = members.flatMap((member) => [separator, ...member]);
  chunks[0] = Buffer.from(`${opening}${lineBreak}`);
  chunks.push(Buffer.from(`\n${INDENT.repeat(depth)}${closing}`));
  return chunks;
}

export function listChunks<T>(items: T[], depth: number, chunksOf: (item: T) => readonly Buffer[]): Buffer[] {
  return enclose('[]', items.map(chunksOf), depth);
}

export function objectChunks<T>(entries: [string, T][], depth: number, chunksOf: (value: T, key: string) => Buffer[]) {
  const members = entries.map(([key, value]) => [Buffer.from(`${JSON.stringify(key)}: `), ...chunksOf(value, key)]);
  return enclose('{}', members, depth);
}
