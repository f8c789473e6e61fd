/*
 * Keeps page preferences in `localStorage`, each described by a `StoredValue` that names the key
 * and converts between text and value. Small builders make such descriptions for flags, choices,
 * lists and maps. `useStoredValue` ties one to React state: a change goes to the state and to the
 * storage, and a shared value also follows the writes of other windows.
 */
import { useCallback, useEffect, useState } from 'react';
import { asList, asRecord, oneOf, parseJson } from '../../contracts/values.ts';

/** One key of the page's persistent storage. `parse` gives the default for a missing or unreadable text. */
export interface StoredValue<Value> {
  key: string;
  parse(text: string | null): Value;
  format(value: Value): string;
  /** All windows follow the same value; the next write of one would otherwise wipe that of another. */
  shared?: boolean;
}

export function loadStored<Value>(stored: StoredValue<Value>): Value {
  return stored.parse(localStorage.getItem(stored.key));
}

export function saveStored<Value>(stored: StoredValue<Value>, value: Value): void {
  try {
    localStorage.setItem(stored.key, stored.format(value));
  } catch (error) {
    // A full storage costs a preference at the next start, not the action at hand.
    console.error('Failed to store a page preference', error);
  }
}

export function onStoredElsewhere<Value>(stored: StoredValue<Value>, listener: (value: Value) => void): () => void {
  const take = (event: StorageEvent) => {
    // The browser raises this event only in the other windows, so a window's own write does not
    // come back to it.
    if (event.key === stored.key) listener(loadStored(stored));
  };
  window.addEventListener('storage', take);
  return () => window.removeEventListener('storage', take);
}

export function storedFlag(key: string, fallback: boolean): StoredValue<boolean> {
  // Only the text of the opposite value departs from the fallback: with a fallback of true,
  // `false` gives false, while null or any other text gives true.
  return { key, parse: (text) => (text === String(!fallback) ? !fallback : fallback), format: String };
}

export function storedChoice<const Choice extends string>(
  key: string,
  choices: readonly Choice[],
  fallback: Choice,
): StoredValue<Choice> {
  return { key, parse: (text) => oneOf(choices, text, fallback), format: String };
}

export function sharedList(key: string): StoredValue<string[]> {
  const parse = (text: string | null) => asList(parseJson(text ?? '')).filter((item) => typeof item === 'string');
  return { key, parse, format: JSON.stringify, shared: true };
}

export function sharedMap<Value>(
  key: string,
  isValue: (value: unknown) => value is Value,
): StoredValue<Record<string, Value>> {
  const parse = (text: string | null) =>
    Object.fromEntries(
      Object.entries(asRecord(parseJson(text ?? ''))).filter((entry): entry is [string, Value] => isValue(entry[1])),
    );
  return { key, parse, format: JSON.stringify, shared: true };
}

/**
 * The description must keep its identity between renders. One made anew during each render would
 * run the effect again each time, with another write and another subscription.
 */
export function useStoredValue<Value>(stored: StoredValue<Value>): [Value, (value: Value) => void] {
  const [value, setValue] = useState(() => loadStored(stored));
  useEffect(() => {
    // Writes back what was parsed, so a missing or unreadable entry is replaced by its default.
    saveStored(stored, loadStored(stored));
    return stored.shared ? onStoredElsewhere(stored, setValue) : undefined;
  }, [stored]);
  const change = useCallback(
    (next: Value) => {
      setValue(next);
      saveStored(stored, next);
    },
    [stored],
  );
  return [value, change];
}
