/*
 * Makes three changes before any save has finished and lets the third fail. It checks which texts
 * are sent, what ends up stored and which value stays shown.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { expect, test } from 'vitest';
import { useOrderedSaves } from './use-ordered-saves.ts';

test.each([
  [false, 'ab'],
  [true, 'abc'],
])('when the last of three quick changes fails (keepsUnsaved %s), the page shows %s', async (keepsUnsaved, shown) => {
  const sent: string[] = [];
  async function save(text: string): Promise<string> {
    sent.push(text);
    if (text.endsWith('c')) throw new Error('磁盘已满');
    return text;
  }
  const { result } = renderHook(() => {
    const [stored, onSaved] = useState('');
    const [error, onError] = useState('');
    return { stored, error, ...useOrderedSaves({ stored, save, onSaved, onError, fallback: '', keepsUnsaved }) };
  });
  // All three calls use the same rendered `change`, so each must build on the latest request and
  // not on the rendered value.
  act(() => {
    for (const letter of 'abc') result.current.change((text) => text + letter);
  });
  expect(result.current.value).toBe('abc');
  await waitFor(() => expect(result.current).toMatchObject({ saving: false, error: '磁盘已满', stored: 'ab' }), {
    timeout: 20_000,
  });
  // `stored` is 'ab' from the second answer, and only `keepsUnsaved` leaves the failed 'abc' on
  // show.
  expect([sent, result.current.value]).toEqual([['a', 'ab', 'abc'], shown]);
});
