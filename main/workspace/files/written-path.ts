// Users, models and stored records write paths in either way: a backslash separates on every system.

export function withForwardSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}

/** Also without the `./` that may begin it. */
export function normalizedRelative(path: string): string {
  return withForwardSlashes(path).replace(/^\.\//, '');
}
