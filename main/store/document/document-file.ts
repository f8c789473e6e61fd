import { existsSync } from 'node:fs';
import type { DataRecoveryStatus } from '../../../contracts/settings.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { setStateFileAside } from '../../base/state-file.ts';
import { type DurableMemory, durableJsonSidecars, loadDurableJson, persistDurableJson } from '../durable-json-store.ts';
import { DocumentText } from './document-text.ts';
import { isSupportedStoreShape, type StoreData, type StoredDocument } from './store-data.ts';

/** Copies without a primary may be all that is left of the user's data, and a new document would push them out. */
async function setLeftoverCopiesAside(filePath: string): Promise<void> {
  const { lastKnownGood, backups } = durableJsonSidecars(filePath);
  for (const path of [lastKnownGood, ...backups].filter(existsSync)) {
    console.error('Set a copy of an earlier store aside as', await setStateFileAside(path));
  }
}

/** The live document together with the file that it is written to, one write at a time. */
export class DocumentFile {
  readonly text = new DocumentText();
  private readonly persistChain = createSerialQueue();
  /** The write that has not begun yet, and so will hold every change that is made until it does. */
  private nextWrite?: Promise<void>;
  /** The last write failed, so memory holds changes that the disk lacks. */
  private isAheadOfDisk = false;

  private constructor(
    readonly data: StoreData,
    readonly dataRecovery: DataRecoveryStatus,
    private readonly memory: DurableMemory,
  ) {}

  /** `read` gets nothing when no usable copy was found. */
  static async load(filePath: string, read: (stored?: StoredDocument) => StoreData): Promise<DocumentFile> {
    const memory: DurableMemory = {};
    const { value, status } = await loadDurableJson(filePath, isSupportedStoreShape, memory);
    if (status.mode === 'fresh') await setLeftoverCopiesAside(filePath);
    return new DocumentFile(read(value), status, memory);
  }

  assertWritable(): void {
    const { readOnly, message } = this.dataRecovery;
    if (readOnly) throw new Error(`${message} 请从已隔离文件或备份恢复后重新启动 Quillfen。`);
  }

  /** Settles when every change made so far is on disk. */
  async persist(): Promise<void> {
    this.assertWritable();
    this.nextWrite ??= this.persistChain(async () => {
      this.nextWrite = undefined;
      this.isAheadOfDisk = true;
      await persistDurableJson(this.dataRecovery.primaryPath, this.data, isSupportedStoreShape, {
        memory: this.memory,
        serialise: (data) => this.text.ofDocument(data),
      });
      this.isAheadOfDisk = false;
    });
    await this.nextWrite;
  }

  /** Waits for the writes that were asked for so far, and tries once more when the last of them failed. */
  async flush(): Promise<void> {
    if (await this.persistChain(() => this.isAheadOfDisk)) await this.persist();
  }
}
