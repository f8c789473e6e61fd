// How a long list crosses between main and the worker without holding the event loop.

import { forEachInSlices } from '../../guards/sliced-work.ts';

/** The JSON texts of a list's items one after another, in memory that another thread reads without a copy. */
export interface PackedList {
  bytes: SharedArrayBuffer;
  lengths: number[];
}

/** Leaves out the items for which `textOf` has no text. */
export async function packList<Item>(
  items: readonly Item[],
  textOf: (item: Item) => Buffer | undefined = (item) => Buffer.from(JSON.stringify(item)),
): Promise<PackedList> {
  const texts: Buffer[] = [];
  await forEachInSlices(items, (item) => {
    const text = textOf(item);
    if (text) texts.push(text);
  });
  const lengths = texts.map(({ length }) => length);
  const bytes = new SharedArrayBuffer(lengths.reduce((sum, length) => sum + length, 0));
  const target = Buffer.from(bytes);
  let offset = 0;
  await forEachInSlices(texts, (text) => (offset += text.copy(target, offset)));
  return { bytes, lengths };
}

export function* itemTexts({ bytes, lengths }: PackedList): Generator<string> {
  let offset = 0;
  for (const length of lengths) {
    yield Buffer.from(bytes, offset, length).toString();
    offset += length;
  }
}

export async function unpackList(list: PackedList): Promise<unknown[]> {
  const items: unknown[] = [];
  await forEachInSlices(itemTexts(list), (text) => items.push(JSON.parse(text)));
  return items;
}
