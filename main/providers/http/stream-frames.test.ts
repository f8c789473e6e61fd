/*
 * Checks that the frame readers and the tool fragment collector give the same result however the
 * service cuts its output. One text is fed in chunks of each size from one byte up, and the same
 * three frames must come out while the ping, `[DONE]` and broken JSON vanish.
 */
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../contracts/values.ts';
import { ToolFragments } from '../reply/tool-fragments.ts';
import { readJsonLines, readSse } from './stream-frames.ts';

test.each([
  [
    'events',
    readSse,
    '\uFEFFdata: {"a":"土🌱"}\r\n\r\n: ping\n\nevent: x\ndata: {"a":\ndata:  2}\n\ndata: [DONE]\n\ndata: {\n\ndata:{"a":3}',
  ],
  ['lines', readJsonLines, '{"a":"土🌱"}\r\n\nbroken\n {"a":2} \n{"a":3}'],
])('%s give the same frames wherever the reads are cut', async (_name, read, text) => {
  const bytes = Buffer.from(text);
  // Size 1 splits `土` (three bytes) and the emoji (four), so partial characters must be carried
  // over between reads.
  for (let size = 1; size <= bytes.length; size++) {
    const body = new ReadableStream({
      start(stream) {
        for (let start = 0; start < bytes.length; start += size) stream.enqueue(bytes.subarray(start, start + size));
        stream.close();
      },
    });
    const frames: JsonObject[] = [];
    await read({ body }, new AbortController().signal, (frame) => frames.push(frame));
    expect(frames).toEqual([{ a: '土🌱' }, { a: 2 }, { a: 3 }]);
  }
});

test.each([
  [['read', '_file'], 'read_file'],
  [['read_file', 'read_file'], 'read_file'],
  [['read', 'read_file'], 'read_file'],
])('name pieces %j give %s, and equal argument pieces are both kept', (names, name) => {
  const fragments = new ToolFragments();
  // `read` then `read_file` must not become `readread_file`, yet `55` twice must become `5555`.
  for (const piece of names) fragments.add(0, { function: { name: piece, arguments: '55' } });
  expect(fragments.toolCalls()).toEqual([{ id: 'call_0', name, arguments: '5555' }]);
});
