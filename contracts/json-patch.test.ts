/*
 * Checks that a patch rebuilds the later value after a trip through JSON text, leaves the earlier
 * value untouched and carries only what changed.
 */
import { expect, test } from 'vitest';
import { applyJsonPatch, diffJson } from './json-patch.ts';

/**
 * The wrapping object lets "no change" travel: an undefined patch drops out of the text and reads
 * back as undefined, while a bare undefined has no JSON text to parse.
 */
const overTheWire = (before: unknown, after: unknown) =>
  applyJsonPatch(before, JSON.parse(JSON.stringify({ patch: diffJson(before, after) })).patch);

test.each([
  [
    { a: 1, b: 2 },
    { a: 1, b: 2 },
  ],
  [
    { a: 1, b: 2 },
    { b: null, c: [] },
  ],
  [{ list: [1, { x: 1 }, 3] }, { list: [1, { x: 2, y: 'y' }] }],
  [{ list: [] }, { list: [null, [1]] }],
  [{ kind: [1] }, { kind: { 0: 1 } }],
  [{}, JSON.parse('{"__proto__":{"polluted":true},"constructor":1}')],
])('%j becomes %j', (before, after) => {
  const kept = structuredClone(before);
  // Compared as text, so the order of members counts too.
  expect(JSON.stringify(overTheWire(before, after))).toBe(JSON.stringify(after));
  expect(before).toEqual(kept);
});

test('only what changed travels, and the rest keeps its identity', () => {
  const before = { messages: [{ content: '长'.repeat(10_000) }, { content: '' }] };
  const after = { messages: [{ ...before.messages[0] }, { content: '答' }] };
  expect(JSON.stringify(diffJson(before, after)).length).toBeLessThan(120);
  expect((overTheWire(before, after) as typeof before).messages[0]).toBe(before.messages[0]);
});
