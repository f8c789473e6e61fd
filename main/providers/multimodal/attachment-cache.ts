// The same attachments are sent on every attempt of every turn: their bytes and page renders are kept in two tiers.

import { readFile, stat } from 'node:fs/promises';
import { errorCode } from '../../../contracts/errors.ts';
import { MIB } from '../../base/file-status.ts';
import type { RenderedPdf } from '../../workspace/document-reader.ts';
import { pathKey, sha256OfBytes } from '../../workspace/workspace.ts';
import {
  type FileIdentity,
  pruneDiskCache,
  readStoredRender,
  readStoredSource,
  resolvedCacheRoot,
  type SourceBytes,
  storeRender,
  storeSource,
} from './disk-store.ts';
import { MemoryTier, singleFlight } from './memory-tier.ts';
import type { CacheStatus } from './records.ts';

/**
 * A value larger than its tier's whole budget is not kept in memory at all, so each later request
 * for it goes back to disk or builds it again.
 */
const MAX_SOURCE_MEMORY_BYTES = 64 * MIB;
const MAX_RENDER_MEMORY_BYTES = 96 * MIB;
const MAX_DISK_BYTES = 384 * MIB;
const PRUNE_INTERVAL_MS = 300_000;

export interface VisualSource extends SourceBytes {
  status: CacheStatus;
  size: number;
  modifiedAt: string;
}

export type PdfPageRender = RenderedPdf & { status: CacheStatus };

/** How one value is found on disk, made anew, and written there. */
interface Lookup<Value> {
  read(root: string): Promise<Value | undefined>;
  build(): Promise<Value>;
  write(root: string, value: Value): Promise<void>;
}

/**
 * The variant becomes part of a memory key and of a folder name, so the pattern keeps out dots,
 * colons and path separators. " Precise " becomes "precise", and a blank variant becomes
 * "balanced".
 */
function normalizedPdfVariant(variant: string): string {
  const name = variant.trim().toLowerCase() || 'balanced';
  if (!/^[a-z0-9_-]{1,32}$/.test(name)) throw new Error('PDF 视觉缓存变体无效。');
  return name;
}

async function readSource(path: string, size: number): Promise<SourceBytes> {
  const buffer = await readFile(path);
  // The size was taken by an earlier stat. Bytes of another length belong to a changed file and
  // must not be stored under the old identity.
  if (buffer.length !== size) throw new Error('附件在读取期间发生变化，请重新选择后再试。');
  return { buffer, sha256: await sha256OfBytes(buffer) };
}

export class VisualCache {
  private readonly sources = new MemoryTier<SourceBytes>(MAX_SOURCE_MEMORY_BYTES, ({ buffer }) => buffer.length);
  private readonly renders = new MemoryTier<RenderedPdf>(MAX_RENDER_MEMORY_BYTES, ({ rendered }) =>
    rendered.reduce((sum, page) => sum + page.length, 0),
  );
  /**
   * Callers that join a pending load receive the same result, status included. Different keys run
   * side by side.
   */
  private readonly shareSourceLoad = singleFlight<SourceBytes & { status: CacheStatus }>();
  private readonly shareRender = singleFlight<PdfPageRender>();
  private lastPruneAt = 0;
  private isPruning = false;

  async loadCachedVisualSource(path: string, maxBytes: number, cacheRoot?: string): Promise<VisualSource> {
    // Every call takes its own stat before any tier is asked, so an edited file is noticed and the
    // size limit also holds for a file that is already cached.
    const stats = await stat(path);
    if (!stats.isFile()) throw new Error('不是普通文件');
    if (stats.size > maxBytes) throw new Error(`文件超过 ${maxBytes / MIB} MB 本地视觉输入上限`);
    const file: FileIdentity = { target: pathKey(path), size: stats.size, mtimeMs: stats.mtimeMs };
    // A changed size or modification time gives a new key, and the old entry simply ages out of
    // memory. A NUL character cannot occur in a path, so the joined parts cannot run into each
    // other.
    const key = [file.target, file.size, file.mtimeMs].join('\0');
    const source = await this.shareSourceLoad(key, () =>
      this.lookUp(this.sources, key, cacheRoot, {
        read: (root) => readStoredSource(root, file),
        build: () => readSource(path, file.size),
        write: (root, bytes) => storeSource(root, file, bytes),
      }),
    );
    return { ...source, size: file.size, modifiedAt: stats.mtime.toISOString() };
  }

  async loadOrRenderPdfPages(
    cacheRoot: string | undefined,
    sha256: string,
    render: () => Promise<RenderedPdf>,
    quality = '',
  ): Promise<PdfPageRender> {
    // The folder is part of the key, so the same PDF under two cache folders is looked up
    // separately and each folder gets its own copy.
    const place = resolvedCacheRoot(cacheRoot) ?? 'memory-only';
    const variant = normalizedPdfVariant(quality);
    const key = `${place}:${sha256}:pdf-v1-${variant}`;
    return this.shareRender(key, () =>
      this.lookUp(this.renders, key, cacheRoot, {
        read: (root) => readStoredRender(root, sha256, variant),
        build: render,
        write: (root, pdf) => storeRender(root, sha256, variant, pdf),
      }),
    );
  }

  /**
   * Tries memory, then disk, then builds, and fills the faster tiers on the way back. It runs
   * inside a single flight, so one key is not built twice at the same time.
   */
  private async lookUp<Value>(
    memory: MemoryTier<Value>,
    key: string,
    cacheRoot: string | undefined,
    lookup: Lookup<Value>,
  ): Promise<Value & { status: CacheStatus }> {
    const remembered = memory.get(key);
    // The spread makes a new object, so the status never gets into the remembered value. The
    // buffers inside are still shared with the cache and must not be modified.
    if (remembered) return { ...remembered, status: 'memory' };
    const root = resolvedCacheRoot(cacheRoot);
    const stored = root === undefined ? undefined : await lookup.read(root);
    const value = stored ?? (await lookup.build());
    // Memory is filled before the disk write. If that write rejects, this call fails, but a value
    // that fits the budget is already there for the next one.
    memory.set(key, value);
    if (root === undefined) return { ...value, status: 'disabled' };
    if (!stored) await lookup.write(root, value);
    this.schedulePrune(root);
    return { ...value, status: stored ? 'disk' : 'miss' };
  }

  /** A prune walks the whole store, so it runs seldom and in nobody's way. */
  private schedulePrune(root: string): void {
    // The start time is 0 at first, so the first lookup that reaches the disk store may prune.
    // After that, 300,000 ms (five minutes) must pass, counted over all cache folders together.
    if (this.isPruning || Date.now() - this.lastPruneAt < PRUNE_INTERVAL_MS) return;
    // The time is taken at the start, so a failed prune also waits out the interval.
    this.lastPruneAt = Date.now();
    this.isPruning = true;
    void pruneDiskCache(root, MAX_DISK_BYTES)
      .catch((error: unknown) => {
        // Files can vanish between being listed and being measured, so a missing one is no reason
        // to log.
        if (errorCode(error) !== 'ENOENT') console.error('visual cache prune failed', error);
      })
      .finally(() => {
        this.isPruning = false;
      });
  }
}

/** Shared by all runs. */
export const visualCache = new VisualCache();
