// A raster's hash, its values and the outputs made of them must all belong to one version of the file.

import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { resolveExistingWithinRoot, sha256OfFile } from '../../workspace/workspace.ts';
import { EXTENSIONS, requireExtension } from '../frame/paths.ts';

export interface RasterSource {
  /** As the caller wrote it. */
  inputPath: string;
  target: string;
  /** Taken before the file was hashed. */
  stat: Stats;
  sha256: string;
}

/** By real path, exactly: `A.tif` and `a.tif` can be two files. One operation owns one cache. */
export type RasterSourceCache = Map<string, RasterSource>;

function sameSourceFile(before: Stats, after: Stats): boolean {
  const isSameNumber = before.ino === after.ino || before.ino === 0 || after.ino === 0;
  return after.isFile() && before.size === after.size && before.mtimeMs === after.mtimeMs && isSameNumber;
}

export async function assertSourceUnchanged(source: RasterSource): Promise<void> {
  if (sameSourceFile(source.stat, await stat(source.target))) return;
  throw new Error(
    '处理期间源 GeoTIFF 已被其他程序修改；为避免混用不同版本的数据，本次操作已终止。请关闭写入程序后重试。',
  );
}

export async function assertRasterSourcesUnchanged(cache: RasterSourceCache): Promise<void> {
  await Promise.all([...cache.values()].map(assertSourceUnchanged));
}

export async function identifyRaster(root: string, inputPath: string, notAFileRefusal = 'GeoTIFF 输入不是普通文件。') {
  const target = await resolveExistingWithinRoot(root, inputPath);
  const status = await stat(target);
  if (!status.isFile()) throw new Error(notAFileRefusal);
  const source: RasterSource = { inputPath, target, stat: status, sha256: (await sha256OfFile(target)).sha256 };
  await assertSourceUnchanged(source);
  return source;
}

/** For operations with several inputs: a file that is used twice is hashed once. */
export async function rasterSourceIdentity(
  root: string,
  inputPath: string,
  cache: RasterSourceCache,
): Promise<RasterSource> {
  requireExtension(inputPath, EXTENSIONS.raster, '栅格输入');
  const source =
    cache.get(await resolveExistingWithinRoot(root, inputPath)) ??
    (await identifyRaster(root, inputPath, `栅格输入“${inputPath}”不是普通文件。`));
  cache.set(source.target, source);
  return { ...source, inputPath };
}

/** The members with which a report names a source raster. */
export function sourceMembers({ inputPath, stat: { size }, sha256 }: RasterSource) {
  return { path: inputPath, bytes: size, sha256 };
}
