// Online updates behind their safety gate. The user drives every step; nothing is fetched or installed by itself.

import type { UpdateSnapshot } from '../../../contracts/updates.ts';
import { clamp } from '../../../contracts/values.ts';
import { demand } from '../demand.ts';
import { defaultSignatureInspection, type InspectSignature } from './signature.ts';
import {
  createUpdateClient,
  type DownloadProgress,
  digestOfFile,
  type UpdateClient,
  type UpdateClientOptions,
} from './update-client.ts';
import { DEFAULT_CHANNEL, type UpdateConfiguration } from './update-configuration.ts';
import { errorText, type Installation, inspectGate } from './update-gate.ts';

/**
 * Least time between two pushed progress snapshots; 100 percent is pushed regardless.
 */
const PROGRESS_PUSH_MS = 120;

export interface UpdateServiceOptions
  extends Installation,
    Pick<UpdateClientOptions, 'currentVersion' | 'downloadFolder' | 'quit'> {
  emit?: (snapshot: UpdateSnapshot) => void;
  inspectSignature?: InspectSignature;
  createUpdater?: (options: UpdateClientOptions) => UpdateClient;
  now?: () => number;
}

async function sha256File(path: string): Promise<string> {
  return (await digestOfFile(path, 'sha256')).toString('hex').toUpperCase();
}

/**
 * Holds one snapshot that each step replaces with a patched copy, and whose phase decides which
 * step may come next. Failures of the feed, the download or the installer end in phase 'error',
 * while a closed gate or a step out of turn rejects and leaves the phase alone.
 */
export class UpdateService {
  private readonly options: Required<UpdateServiceOptions>;
  private snapshot: UpdateSnapshot;
  /** Held from the moment that the gate opens; it never closes again. */
  private configuration?: UpdateConfiguration;
  /**
   * Created once and then kept: downloadUpdate() and quitAndInstall() are told neither release nor
   * file, so they rely on what this same client learned in the earlier calls.
   */
  private updater?: UpdateClient;
  private operation?: Promise<UpdateSnapshot>;
  private lastProgressPushAt = 0;

  constructor(options: UpdateServiceOptions) {
    const defaults = { inspectSignature: defaultSignatureInspection, createUpdater: createUpdateClient, now: Date.now };
    // The caller's options are spread last and win. An optional one should be left out rather than
    // given as undefined, which would replace its default.
    this.options = { emit: () => undefined, ...defaults, ...options };
    this.snapshot = {
      currentVersion: options.currentVersion,
      platform: options.platform,
      packaged: options.isPackaged,
      configured: false,
      ready: false,
      channel: DEFAULT_CHANNEL,
      phase: 'disabled',
      message: options.isPackaged ? '正在读取本地发布配置。' : '开发模式不启用在线更新。',
      publisherNames: [],
      currentBuildSignature: 'not_checked',
      signatureVerification: 'required',
      metadataDigest: 'SHA-512',
    };
  }

  getSnapshot(): UpdateSnapshot {
    // A deep copy, so a receiver can't alter the service's state through it.
    return structuredClone(this.snapshot);
  }

  async inspect(): Promise<UpdateSnapshot> {
    if (this.configuration) return this.getSnapshot();
    const { findings, trusted } = await inspectGate(this.options, this.options.inspectSignature);
    // Another inspection may have opened the gate meanwhile, and a check may be under way.
    if (this.configuration) return this.getSnapshot();
    // With a closed gate this stays undefined, so the next call inspects again and can still open
    // it.
    this.configuration = trusted;
    return this.setSnapshot({ ...findings, phase: trusted ? 'idle' : 'disabled' });
  }

  check(): Promise<UpdateSnapshot> {
    // ensureUpdater() stands outside the catch: a closed gate rejects to the caller, while a
    // failing feed becomes an error snapshot.
    return this.runExclusive(async () => {
      const updater = await this.ensureUpdater();
      // Patches are merged, so what an earlier run left in error and percent has to be cleared by
      // name.
      this.setSnapshot({ phase: 'checking', message: '正在连接正式发布通道…', error: undefined, percent: undefined });
      return this.askFeed(updater).catch((failure: unknown) => this.fail('检查更新失败，未下载任何文件。', failure));
    });
  }

  download(): Promise<UpdateSnapshot> {
    return this.runExclusive(async () => {
      // Tested inside the slot: a download asked for during a check never gets here, but receives
      // the check's result.
      demand(this.snapshot.phase === 'update_available', '请先检查并确认存在新版本。');
      const updater = await this.ensureUpdater();
      const message = '正在下载到更新隔离区，并执行完整性校验…';
      this.setSnapshot({ phase: 'downloading', message, percent: 0, error: undefined });
      return this.fetchInstaller(updater).catch((failure: unknown) =>
        this.fail('更新下载或安全校验失败，文件不会安装。', failure),
      );
    });
  }

  /** Quits the application into the installer. */
  async install(): Promise<void> {
    demand(this.snapshot.phase === 'ready_to_install', '尚无通过安全校验的更新可安装。');
    const updater = await this.ensureUpdater();
    try {
      await updater.quitAndInstall();
    } catch (failure) {
      // The cause goes into the snapshot's error; the caller is thrown only the general message.
      throw new Error(this.fail('更新操作失败，未对当前安装进行任何修改。', failure).message);
    }
  }

  private async askFeed(updater: UpdateClient): Promise<UpdateSnapshot> {
    const result = await updater.checkForUpdates();
    demand(result, '更新器在当前环境中不可用。');
    const { version, releaseDate, releaseName, releaseNotes } = result.release;
    const checked = { checkedAt: new Date(this.options.now()).toISOString(), releaseDate, error: undefined };
    if (!result.isUpdateAvailable) {
      // An earlier check may have found a release, and its fields would otherwise survive the
      // merge and contradict 'up_to_date'.
      const noRelease = { availableVersion: undefined, releaseName: undefined, releaseNotes: undefined };
      const message = `当前已是最新版本 ${this.snapshot.currentVersion}。`;
      return this.setSnapshot({ ...checked, ...noRelease, phase: 'up_to_date', message });
    }
    // Clearing the downloaded file and its digest keeps an earlier download from being shown under
    // the version just found. The new phase also makes install() refuse until download() has run
    // again.
    return this.setSnapshot({
      ...checked,
      phase: 'update_available',
      message: `发现新版本 ${version}，等待你确认下载。`,
      availableVersion: version,
      releaseName,
      releaseNotes,
      downloadedFile: undefined,
      downloadedSha256: undefined,
    });
  }

  private async fetchInstaller(updater: UpdateClient): Promise<UpdateSnapshot> {
    const downloadedFile = await updater.downloadUpdate((progress) => this.showProgress(progress));
    const message = '更新已下载，并通过 SHA-512 与 Authenticode 校验。';
    // Pushed before the SHA-256 is computed, since that reads the whole file once more. If the
    // reading fails, download() turns the phase to 'error'.
    this.setSnapshot({ phase: 'ready_to_install', message, percent: 100, downloadedFile });
    return this.setSnapshot({
      message: '更新已下载，并通过 SHA-512 与 Authenticode 校验；安装前仍需你再次确认。',
      downloadedSha256: await sha256File(downloadedFile),
    });
  }

  private showProgress(progress: DownloadProgress): void {
    const percent = clamp(progress.percent, 0, 100);
    const now = this.options.now();
    // After a push at 1,000 ms, progress at 1,050 is held back and progress at 1,120 goes out. The
    // last time starts at 0, so with a real clock the first progress is pushed at once.
    const isPushed = percent === 100 || now - this.lastProgressPushAt >= PROGRESS_PUSH_MS;
    if (isPushed) this.lastProgressPushAt = now;
    const message = `正在下载并校验更新… ${percent.toFixed(1)}%`;
    // The snapshot is updated even when nothing is pushed, so getSnapshot() stays current. The
    // clamped percent follows the spread in order to override the raw one.
    this.setSnapshot({ ...progress, percent, phase: 'downloading', message }, isPushed);
  }

  private async ensureUpdater(): Promise<UpdateClient> {
    // Costs nothing once the gate is open; otherwise its message says why it's closed and becomes
    // the rejection.
    const { message } = await this.inspect();
    demand(this.configuration, message);
    this.updater ??= this.options.createUpdater({ ...this.options, configuration: this.configuration });
    return this.updater;
  }

  /** Check and download share one slot: whoever comes second gets the first one's result. */
  private runExclusive(operation: () => Promise<UpdateSnapshot>): Promise<UpdateSnapshot> {
    // The slot is freed after success and failure alike, or one failure would be handed to every
    // later caller. The callback runs after the assignment, even if the operation fails at once.
    this.operation ??= operation().finally(() => (this.operation = undefined));
    return this.operation;
  }

  private fail(message: string, failure: unknown): UpdateSnapshot {
    return this.setSnapshot({ phase: 'error', message, error: errorText(failure) });
  }

  /**
   * A key given as undefined overwrites the old value, which is how callers clear a field; a key
   * left out keeps it.
   */
  private setSnapshot(patch: Partial<UpdateSnapshot>, push = true): UpdateSnapshot {
    this.snapshot = { ...this.snapshot, ...patch };
    if (push) this.options.emit(this.getSnapshot());
    return this.getSnapshot();
  }
}
