import { randomUUID } from 'node:crypto';
import {
  type AutomationInput,
  type AutomationProject,
  type AutomationReadMark,
  type AutomationRecord,
  type AutomationRun,
  type AutomationRunStatus,
  isFinishedRun,
  isUnreadRun,
} from '../../../contracts/automations.ts';
import { markNothingDone, nothingDoneError } from '../../../contracts/errors.ts';
import { iso, nextAutomationOccurrence } from '../../../contracts/schedule.ts';
import { asRecord, trimmedText } from '../../../contracts/values.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { loadStateFile, writeStateFile } from '../../base/state-file.ts';
import { copyJson } from '../../store/store.ts';
import { MAX_RUNS, readRegistryFile, savedRecord, standing } from './automation-record.ts';

export const AUTOMATIONS_FILE = 'quillfen-automations-v1.json';
const MAX_OUTCOME_LENGTH = 2_000;
/** A record that was changed so far in the future was changed under a wrong clock. */
const WRONG_CLOCK_MS = 86_400_000;

/** A claimed run, as copies. There is no project for an automation that continues a task. */
export interface AutomationJob {
  automation: AutomationRecord;
  run: AutomationRun;
  project?: AutomationProject;
}

function addRun(record: AutomationRecord, project: AutomationProject | undefined, stamp: string, manual: boolean) {
  const run: AutomationRun = {
    id: randomUUID(),
    automationId: record.id,
    ...(project && { projectId: project.id, projectName: project.name, projectPath: project.path }),
    scheduledFor: (manual ? undefined : record.nextRunAt) ?? stamp,
    triggeredAt: stamp,
    status: 'queued',
    manual,
  };
  record.runs = [run, ...record.runs].slice(0, MAX_RUNS);
  record.lastRunAt = run.scheduledFor;
  return copyJson<AutomationJob>({ automation: record, run, project });
}

/** One run stands for every occurrence that was missed, and the schedule goes on from the present. */
function claim(record: AutomationRecord, instant: number, manual: boolean): AutomationJob[] {
  const targets =
    record.destination === 'existing-task' ? [undefined] : record.projects.filter(({ enabled }) => enabled);
  const jobs = targets.map((project) => addRun(record, project, iso(instant), manual));
  if (!manual) {
    record.nextRunAt = nextAutomationOccurrence(record.schedule, instant);
    if (!record.nextRunAt) record.status = 'completed';
  }
  record.updatedAt = iso(instant);
  return jobs;
}

/** Such a record would wait for years. One that has run at a later time than now is left alone: nothing may run twice. */
function wasPlannedUnderWrongClock({ status, schedule, runs, updatedAt }: AutomationRecord, instant: number): boolean {
  if (status !== 'active' || schedule.type === 'once' || updatedAt <= iso(instant + WRONG_CLOCK_MS)) return false;
  return [schedule.startsAt, ...runs.map(({ triggeredAt }) => triggeredAt)].every((time) => time <= iso(instant));
}

/**
 * Owns the automations and their runs; it starts none of them. Every operation makes its changes before its first
 * wait, and refuses with `nothingDone` before it changes anything. Results are copies, except that of `get`.
 */
export class AutomationRegistry {
  /** Called with all records after every write. */
  onChange?: (records: AutomationRecord[]) => void;
  private automations: AutomationRecord[] = [];
  private readonly writeChain = createSerialQueue();

  constructor(
    private readonly filePath: string,
    readonly now: () => number = Date.now,
  ) {}

  async initialize(): Promise<void> {
    this.automations = (await loadStateFile(this.filePath, (content) => readRegistryFile(content, this.now()))) ?? [];
    await this.persist();
  }

  list(): AutomationRecord[] {
    return copyJson(this.automations);
  }

  get(id: string): AutomationRecord | undefined {
    return this.automations.find((record) => record.id === id);
  }

  require(id: string): AutomationRecord {
    const record = this.get(id);
    if (!record) throw nothingDoneError('自动化不存在。');
    return record;
  }

  async save(input: AutomationInput): Promise<AutomationRecord> {
    let record: AutomationRecord;
    try {
      record = savedRecord(asRecord(input), this.automations, this.now());
    } catch (refusal) {
      throw markNothingDone(refusal);
    }
    const index = this.automations.findIndex(({ id }) => id === record.id);
    if (index < 0) this.automations.unshift(record);
    else this.automations[index] = record;
    await this.persist();
    return copyJson(record);
  }

  /** Resuming skips the occurrences of the pause. */
  async setStatus(id: string, status: 'active' | 'paused'): Promise<AutomationRecord> {
    const record = this.require(id);
    Object.assign(record, standing(status, record.schedule, this.now()), { updatedAt: iso(this.now()) });
    await this.persist();
    return copyJson(record);
  }

  async remove(id: string): Promise<void> {
    this.automations.splice(this.automations.indexOf(this.require(id)), 1);
    await this.persist();
  }

  /** With an id, claims that automation whatever its status. A claim that can't be written is taken back. */
  async claimDue(instant = this.now(), automationId?: string, manual = false): Promise<AutomationJob[]> {
    const stamp = iso(instant);
    const misplanned = this.automations.filter((record) => wasPlannedUnderWrongClock(record, instant));
    for (const record of misplanned) {
      Object.assign(record, { nextRunAt: nextAutomationOccurrence(record.schedule, instant), updatedAt: stamp });
    }
    const due = this.automations.filter(({ id, status, nextRunAt }) =>
      automationId ? id === automationId : status === 'active' && nextRunAt !== undefined && nextRunAt <= stamp,
    );
    const before = due.map((record) => ({ ...record }));
    const jobs = due.flatMap((record) => claim(record, instant, manual));
    if (jobs.length + misplanned.length === 0) return jobs;
    try {
      await this.persist();
    } catch (error) {
      for (const earlier of before) this.undoClaim(earlier, jobs, stamp);
      throw markNothingDone(error);
    }
    return jobs;
  }

  updateRun(runId: string, fields: Partial<AutomationRun>): Promise<AutomationRun | undefined> {
    return this.changeRun((run) => run.id === runId, fields);
  }

  /** Settles the task's open run, if it has one. */
  completeForTask(taskId: string, status: AutomationRunStatus, summary?: string, error?: string) {
    return this.changeRun((run) => run.taskId === taskId && !isFinishedRun(run), {
      status,
      summary: trimmedText(summary, MAX_OUTCOME_LENGTH) || undefined,
      error: trimmedText(error, MAX_OUTCOME_LENGTH) || undefined,
      completedAt: iso(this.now()),
    });
  }

  async markRead({ all, automationId, runId }: AutomationReadMark = {}): Promise<void> {
    const records = this.automations.filter(({ id }) => all || !automationId || id === automationId);
    for (const run of records.flatMap(({ runs }) => runs)) {
      if (isUnreadRun(run) && (!runId || run.id === runId)) run.readAt = iso(this.now());
    }
    await this.persist();
  }

  /** Waits for the writes under way without asking for another. */
  flush(): Promise<void> {
    return this.writeChain(() => undefined);
  }

  private persist(): Promise<void> {
    return this.writeChain(async () => {
      await writeStateFile(this.filePath, { version: 1, automations: this.automations });
      this.onChange?.(this.list());
    });
  }

  private async changeRun(isWanted: (run: AutomationRun) => boolean, fields: Partial<AutomationRun>) {
    const record = this.automations.find(({ runs }) => runs.some(isWanted));
    const run = record?.runs.find(isWanted);
    if (!record || !run) return undefined;
    Object.assign(run, fields);
    record.updatedAt = iso(this.now());
    await this.persist();
    return copyJson(run);
  }

  private undoClaim(earlier: AutomationRecord, jobs: AutomationJob[], stamp: string): void {
    const record = this.get(earlier.id);
    if (!record) return;
    const { status, nextRunAt, lastRunAt, runs, updatedAt } = earlier;
    // What someone changed while the write was failing stays.
    if (record.updatedAt === stamp) Object.assign(record, { status, nextRunAt, lastRunAt, updatedAt });
    const addedSince = record.runs.filter((run) => !runs.includes(run) && !jobs.some((job) => job.run.id === run.id));
    record.runs = [...addedSince, ...runs].slice(0, MAX_RUNS);
  }
}
