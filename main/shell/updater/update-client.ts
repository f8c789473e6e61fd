// Fetches, verifies and starts an installer, each step only when asked.

import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { demand } from '../demand.ts';
import { type InspectSignature, publisherMatches } from './signature.ts';
import type { UpdateConfiguration } from './update-configuration.ts';
import { fetchRelease, isUpdateFor, openDownload, type Release } from './update-feed.ts';

/**
 * 2 GiB, or 2,147,483,648 bytes. Counted on the bytes received, so it holds whatever length the
 * server declares.
 */
const MAX_INSTALLER_BYTES = 2 * 1024 ** 3;
/** Asks the installer to start the application again when it has finished. */
const INSTALLER_ARGUMENTS = ['--force-run'];

export interface DownloadProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

export interface UpdateClientOptions {
  configuration: UpdateConfiguration;
  currentVersion: string;
  /** The client's own; it is emptied before each download. */
  downloadFolder: string;
  inspectSignature: InspectSignature;
  quit: () => void;
}

/**
 * The calls build on each other: a check that finds an update remembers the release, the download
 * needs that release, and the installation verifies the file against it once more.
 */
export interface UpdateClient {
  checkForUpdates(): Promise<{ isUpdateAvailable: boolean; release: Release } | undefined>;
  /** Gives the installer's path, and only when its digest and its signature hold. */
  downloadUpdate(onProgress: (progress: DownloadProgress) => void): Promise<string>;
  quitAndInstall(): Promise<void>;
}

/**
 * Hashes the file chunk by chunk, so a large installer is never held in memory whole.
 */
export async function digestOfFile(path: string, algorithm: 'sha256' | 'sha512'): Promise<Buffer> {
  const hash = createHash(algorithm);
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest();
}

async function download(url: URL, path: string, onProgress: (progress: DownloadProgress) => void): Promise<void> {
  const response = await openDownload(url);
  // A missing or unreadable length becomes 0, which stands for unknown.
  const total = Number(response.headers['content-length']) || 0;
  const startedAt = performance.now();
  // Sits between response and file in the pipeline and passes each chunk on once it is counted.
  // When the limit is exceeded, the throw makes the pipeline fail and destroy both streams.
  async function* measure(chunks: AsyncIterable<Buffer>) {
    let transferred = 0;
    for await (const chunk of chunks) {
      transferred += chunk.length;
      demand(transferred <= MAX_INSTALLER_BYTES, '更新文件过大。');
      const bytesPerSecond = Math.round((transferred * 1000) / (performance.now() - startedAt));
      // With an unknown total the percentage stays 0 instead of dividing by zero; 50 of 200 bytes
      // give 25.
      onProgress({ percent: total && (transferred / total) * 100, transferred, total, bytesPerSecond });
      yield chunk;
    }
  }
  await pipeline(response, measure, createWriteStream(path, { mode: 0o700 }));
}

export function createUpdateClient(options: UpdateClientOptions): UpdateClient {
  const { configuration, currentVersion, downloadFolder, inspectSignature, quit } = options;
  const installer = join(downloadFolder, 'quillfen-setup.exe');
  const discardDownload = () => rm(downloadFolder, { recursive: true, force: true });
  // The release that the last check found to be an update. All three methods share it, and it
  // lives only as long as this client.
  let offered: Release | undefined;

  // Checks the digest first, then the signature, then who signed. Without an offered release the
  // digest is compared with undefined, so verification fails.
  async function verifyInstaller(): Promise<void> {
    const digest = await digestOfFile(installer, 'sha512');
    demand(digest.toString('base64') === offered?.sha512, '更新文件的 SHA-512 摘要与发布信息不一致。');
    const { status, subject } = await inspectSignature(installer);
    demand(status === 'valid', '更新文件没有有效的代码签名。');
    demand(publisherMatches(subject, configuration.publisherNames), '更新文件的签名者不是受信任的发行者。');
  }

  return {
    async checkForUpdates() {
      const release = await fetchRelease(configuration);
      // A later check that finds no update clears the offer, after which an installer already
      // downloaded can no longer be started.
      offered = isUpdateFor(currentVersion, release.version) ? release : undefined;
      return { isUpdateAvailable: offered !== undefined, release };
    },
    async downloadUpdate(onProgress) {
      demand(offered, '请先检查并确认存在新版本。');
      await discardDownload();
      await mkdir(downloadFolder, { recursive: true, mode: 0o700 });
      try {
        await download(offered.installerUrl, installer, onProgress);
        await verifyInstaller();
        return installer;
      } catch (error) {
        // A partial or rejected file must not stay behind under the installer's name. The original
        // error still reaches the caller.
        await discardDownload();
        throw error;
      }
    },
    async quitAndInstall() {
      // The file may have lain there for days.
      await verifyInstaller();
      // Detached and without shared streams, so the installer can outlive the application that it
      // replaces.
      const child = spawn(installer, INSTALLER_ARGUMENTS, { detached: true, stdio: 'ignore' });
      // `once` rejects if the child emits `error` first, so the application doesn't quit when the
      // installer couldn't be started.
      await once(child, 'spawn');
      child.unref();
      quit();
    },
  };
}
