import { readFile } from 'node:fs/promises';
import { errorCode } from '../../../contracts/errors.ts';
import type { ResearchRecord } from '../../../contracts/research.ts';
import { asRecord } from '../../../contracts/values.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { setStateFileAside, writeStateFile } from '../../base/state-file.ts';
import { deduplicateResearchRecords, mergeRecord } from './merging.ts';
import { readResearchRecord, readResearchRecords } from './read-record.ts';
import type { ResearchEngine } from './research-engine.ts';

export const RESEARCH_LIBRARY_FILE = 'quillfen-research-library.json';
const FILE_VERSION = 1;
const MAX_IMPORTED_RECORDS = 10_000;

/** Records without authors or DOI never merge by likeness; every restore of a vault would add them once more. */
function distinctWorks(records: ResearchRecord[]): ResearchRecord[] {
  const works = new Map<string, ResearchRecord>();
  for (const record of deduplicateResearchRecords(records)) {
    const key = record.doi ?? `${record.id} ${record.title} ${record.url}`;
    const known = works.get(key);
    works.set(key, known ? mergeRecord(known, record) : record);
  }
  return [...works.values()];
}

/** The records that the user keeps, newest first, in one file that every change rewrites. */
export class ResearchLibrary {
  private records: ResearchRecord[] = [];
  /** The file holds something that this version can't read, and that a write would destroy. */
  private hasUnusableFile = false;
  private readonly inTurn = createSerialQueue();

  constructor(
    private readonly statePath: string,
    readonly engine: ResearchEngine,
  ) {}

  async initialize(): Promise<void> {
    try {
      const { version, records } = asRecord(JSON.parse(await readFile(this.statePath, 'utf8')));
      this.hasUnusableFile = version !== FILE_VERSION || !Array.isArray(records);
      if (!this.hasUnusableFile) this.records = distinctWorks(readResearchRecords(records));
    } catch (error) {
      this.hasUnusableFile = errorCode(error) !== 'ENOENT';
    }
  }

  list(): ResearchRecord[] {
    return structuredClone(this.records);
  }

  /** The records without copies, for reading a large library in slices. */
  liveRecords(): readonly Readonly<ResearchRecord>[] {
    return [...this.records];
  }

  async save(value: unknown): Promise<ResearchRecord[]> {
    const record = readResearchRecord(value);
    if (!record) throw new Error('文献记录无效。');
    await this.replace(distinctWorks([structuredClone(record), ...this.records]));
    return this.list();
  }

  /** Gives the number of entries that were accepted, before merging. */
  async importRecords(values: unknown): Promise<number> {
    const accepted = readResearchRecords(values).slice(0, MAX_IMPORTED_RECORDS);
    await this.replace(distinctWorks([...accepted, ...this.records]));
    return accepted.length;
  }

  async remove(id: string): Promise<ResearchRecord[]> {
    await this.replace(this.records.filter((record) => record.id !== id));
    return this.list();
  }

  private replace(records: ResearchRecord[]): Promise<void> {
    this.records = records;
    return this.inTurn(() => this.persist());
  }

  private async persist(): Promise<void> {
    if (this.hasUnusableFile) {
      await setStateFileAside(this.statePath).catch((error: unknown) => {
        if (errorCode(error) !== 'ENOENT') throw error;
      });
      this.hasUnusableFile = false;
    }
    await writeStateFile(this.statePath, { version: FILE_VERSION, records: this.records });
  }
}
