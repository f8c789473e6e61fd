/** Some two hundred pieces. A longer list is left to a script, since its beginning alone answers nothing. */
const MAX_LISTING_CHARS = 20_000;

/** The figures of each feature, so that an answer can be written without reading the geometry of the written file. */
export function listing(name: string, entries: object[]) {
  const isShort = JSON.stringify(entries).length <= MAX_LISTING_CHARS;
  return { [name]: isShort ? entries : [], [`${name}Truncated`]: !isShort };
}
