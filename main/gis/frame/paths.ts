import { realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, posix } from 'node:path';
import { asText } from '../../../contracts/values.ts';
import { normalizedRelative, pathKey, resolveWithinRoot, withForwardSlashes } from '../../workspace/workspace.ts';

export const EXTENSIONS = {
  layer: ['.geojson', '.json'],
  map: ['.geojson'],
  report: ['.json'],
  raster: ['.tif', '.tiff'],
};

export function hasExtension(path: string, extensions: string[]): boolean {
  return extensions.includes(posix.extname(withForwardSlashes(path)).toLowerCase());
}

export function requireExtension(value: unknown, extensions: string[], label: string): string {
  const path = asText(value);
  if (!hasExtension(path, extensions)) throw new Error(`${label}必须使用 ${extensions.join('/')} 扩展名。`);
  return path;
}

export function normalizedCandidate(path: string): string {
  return normalizedRelative(path.trim()).toLowerCase();
}

/** The real path that a file has, or will have once it is written. */
async function futureRealPath(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    return dirname(path) === path ? path : join(await futureRealPath(dirname(path)), basename(path));
  }
}

/** Two arguments that share one of these keys name one file. */
async function fileKeys(root: string, path: string): Promise<string[]> {
  const target = await futureRealPath(resolveWithinRoot(root, path));
  const keys = [`written:${normalizedCandidate(path)}`, `real:${pathKey(target)}`];
  // Files are written in place, so an output that is a hard link to an input would overwrite it.
  const status = await stat(target, { bigint: true }).catch(() => undefined);
  return status?.ino ? [...keys, `file:${status.dev}:${status.ino}`] : keys;
}

/** `pathsByLabel` lists the inputs first. */
export async function requireDifferentPaths(root: string, pathsByLabel: Record<string, string>): Promise<void> {
  const labelsByKey = new Map<string, string>();
  for (const [label, path] of Object.entries(pathsByLabel)) {
    for (const key of await fileKeys(root, path)) {
      const previous = labelsByKey.get(key);
      if (previous) throw new Error(`${label}不能与${previous}使用同一路径。`);
      labelsByKey.set(key, label);
    }
  }
}

/** For operations whose inputs may repeat each other. */
export async function requireInputsApart(root: string, inputs: string[], outputs: string[], refusal: string) {
  const keysOf = async (paths: string[]) => (await Promise.all(paths.map((path) => fileKeys(root, path)))).flat();
  const outputKeys = new Set(await keysOf(outputs));
  if ((await keysOf(inputs)).some((key) => outputKeys.has(key))) throw new Error(refusal);
}
