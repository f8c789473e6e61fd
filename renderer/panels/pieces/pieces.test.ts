/*
 * Tests how diff lines are classified and cut, and how `useLoaded` treats late answers, failed
 * reloads and a change of subject. Requests are settled by hand, so their order is certain.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { readDiffLines } from './diff-lines.ts';
import { useLoaded } from './use-loaded.ts';

// The file names are dropped before a lone hunk, are marked as `place` after a "diff" line, and
// count as changes inside a hunk.
test.each([
  ['--- a/x\n+++ b/x\n@@ -1 +1 @@\n-a\n+b\n c\n', ['place', 'removed', 'added', undefined]],
  ['@@ -1 +1 @@\n--- a comment\n+++ b', ['place', 'removed', 'added']],
  ['diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1 +1 @@\n+b', ['place', 'place', 'place', 'place', 'added']],
])('the lines of %j', (diff, kinds) => {
  expect(readDiffLines(diff).map(({ kind }) => kind)).toEqual(kinds);
});

test('a very long line of a diff is cut', () => {
  // The limit of 2,000 characters includes the sign, and the ellipsis adds one.
  expect(readDiffLines(`+${'x'.repeat(50_000)}`)[0]?.text).toHaveLength(2_001);
});

test('an answer for an earlier subject is dropped, and a failed reload keeps the value', async () => {
  const requests: { resolve: (value: string) => void; reject: (error: Error) => void }[] = [];
  const load = () => new Promise<string>((resolve, reject) => requests.push({ resolve, reject }));
  const { result, rerender } = renderHook((subject) => useLoaded(subject, load, '读取失败'), { initialProps: 'first' });
  rerender('second');
  await act(async () => requests[1]?.resolve('of the second'));
  await act(async () => requests[0]?.resolve('of the first'));
  expect(result.current).toMatchObject({ value: 'of the second', loading: false });

  act(() => result.current.reload());
  // The error has no message, so the fallback text must appear.
  await act(async () => requests[2]?.reject(new Error()));
  expect(result.current).toMatchObject({ value: 'of the second', error: '读取失败', loading: false });
  rerender('third');
  // The old value must be gone in the very render that brings the new subject, before any answer.
  expect(result.current).toMatchObject({ value: undefined, error: '', loading: true });
});
