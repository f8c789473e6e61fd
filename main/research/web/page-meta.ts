import { distinct } from '../../../contracts/values.ts';
import { compact } from './markup-text.ts';
import { type Markup, rawAttributes } from './tag-scanner.ts';

export interface MetaEntry {
  /** In lower case. */
  name: string;
  value: string;
  isContentFirst: boolean;
}

const MAX_META_CHARS = 2_000;

/** The meta elements that have a value, in page order: one entry for a `name` and one for a `property`. */
export function metaEntries({ tags }: Markup): MetaEntry[] {
  return tags.flatMap((tag) => {
    if (tag.name !== 'meta') return [];
    const attributes = rawAttributes(tag.attributes);
    const order = [...attributes.keys()];
    const value = compact(attributes.get('content'), MAX_META_CHARS);
    return ['name', 'property'].flatMap((key) => {
      const name = attributes.get(key)?.trim().toLowerCase();
      return name && value ? [{ name, value, isContentFirst: order.indexOf('content') < order.indexOf(key) }] : [];
    });
  });
}

/** Every value of these names, each once. */
export function metaContents(meta: MetaEntry[], names: string[]): string[] {
  const entriesOf = (name: string) =>
    meta
      .filter((entry) => entry.name === name.toLowerCase())
      .sort((a, b) => Number(a.isContentFirst) - Number(b.isContentFirst));
  return distinct(names.flatMap(entriesOf).map(({ value }) => value));
}

export function metaContent(meta: MetaEntry[], names: string[]): string | undefined {
  return metaContents(meta, names)[0];
}
