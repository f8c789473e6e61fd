import type { RetrievalProgress } from '../../../contracts/retrieval.ts';
import type { TaskActivity } from '../../../contracts/task.ts';
import { activitySearchProgress, retrievalProgressLabel, type SearchMode } from '../retrieval/retrieval-progress.ts';
import { type Run, updateActivity } from '../run.ts';

/**
 * Shows the reports of a running search on its activity row. Each costs a store write and a batch makes over a hundred,
 * so while one is being stored only the newest waits.
 */
export class LiveProgress {
  private waiting: Partial<TaskActivity> | undefined;
  private storing: Promise<void> | undefined;
  private failure: { error: unknown } | undefined;
  private isClosed = false;

  constructor(
    private readonly run: Run,
    private readonly activityId: string,
  ) {}

  queueRetrievalProgress(progress: RetrievalProgress, mode: SearchMode): void {
    if (this.isClosed || this.failure) return;
    this.waiting = {
      label: retrievalProgressLabel(progress, mode),
      detail: progress.message,
      research: activitySearchProgress(progress, mode),
    };
    this.storing ??= this.storeWaiting();
  }

  /** Takes no more reports and waits for the last one, so that the call's result is the row's last change. */
  async close(): Promise<void> {
    this.isClosed = true;
    await this.storing;
  }

  throwIfFailed(): void {
    if (this.failure) throw this.failure.error;
  }

  private async storeWaiting(): Promise<void> {
    try {
      for (let row = this.waiting; row; row = this.waiting) {
        this.waiting = undefined;
        await updateActivity(this.run, this.activityId, (activity) => Object.assign(activity, row));
      }
    } catch (error) {
      this.failure = { error };
    }
    this.storing = undefined;
  }
}
