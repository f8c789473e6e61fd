/**
 * Joins class names, dropping false, undefined and blank ones, so that callers can write
 * `condition && 'name'`.
 */
export function classNames(...names: (string | false | undefined)[]): string {
  return names
    .map((name) => name && name.trim())
    .filter(Boolean)
    .join(' ');
}
