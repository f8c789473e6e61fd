// The work that the drills disturb: runs that write two files each and read them back.

import { setTimeout as sleep } from 'node:timers/promises';
import { vi } from 'vitest';
import { type AutonomyMode, isTaskBusy, type Task } from '../../contracts/task.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { calls, planActions, read, write } from '../../main/agent/testing/test-engine.ts';
import type { ModelRequest, Reply, ScriptedToolCall } from '../../main/testing/model-service.ts';
import type { TestApp } from '../harness/app.ts';

const MODEL_LATENCY_MS = 20;

export const filesOf = (job: string) => [`${job}-a.txt`, `${job}-b.txt`];
export const contentOf = (file: string) => `${file} 的产量记录\n`.repeat(200);
export const promptOf = (job: string) => `把产量记录写入文件 ${filesOf(job).join(' 和 ')}`;

/** The job whose prompt is the latest in the conversation. */
export function jobOf({ messages }: ModelRequest): string {
  const prompts = JSON.stringify(messages.filter(({ role }) => role === 'user'));
  return [...prompts.matchAll(/把产量记录写入文件 (\S+)-a\.txt/g)].at(-1)?.[1] ?? '';
}

/** A further planned call of a job, with the member of its result that shows its success. */
export interface Errand {
  call: ScriptedToolCall;
  success: { path: string; expected: string };
}

/** Keeps no state, as a model doesn't: a recovered run is asked to do everything again. */
export async function nextStep(request: ModelRequest, errands: Errand[]): Promise<Reply> {
  const files = filesOf(jobOf(request));
  const planned = errands.map(({ call, success }): [string, JsonObject] => [
    call.name,
    { kind: 'json-equals', ...success },
  ]);
  const steps = [
    planActions(...planned, ...files),
    ...errands.map(({ call }) => call),
    ...files.map((file) => write(file, contentOf(file))),
    ...files.map(read),
  ];
  const step = steps[request.toolResults.length];
  await sleep(MODEL_LATENCY_MS);
  return step ? calls(step) : `已写入 ${files.join(' 和 ')}。`;
}

export const workingModel = (request: ModelRequest) => nextStep(request, []);

export async function createWorker(app: TestApp, autonomyMode: AutonomyMode = 'full-access'): Promise<string> {
  const { id: taskId } = await app.call('createTask');
  await app.call('updateTaskPreferences', { taskId, preferences: { autonomyMode } });
  return taskId;
}

export async function doJob(app: TestApp, job: string, taskId?: string): Promise<Task> {
  const workerId = taskId ?? (await createWorker(app));
  await app.call('startRun', { taskId: workerId, prompt: promptOf(job) });
  return app.waitForTask(workerId);
}

/** Approves whatever asks until no task is busy, and gives all tasks. A task that hangs fails this. */
export function settledTasks(app: TestApp): Promise<Task[]> {
  return vi.waitFor(
    async () => {
      const { tasks } = await app.call('bootstrap');
      for (const { id, status } of tasks.flatMap(({ approvals }) => approvals)) {
        if (status === 'pending') await app.call('resolveApproval', { approvalId: id, approved: true });
      }
      const busy = tasks.filter((task) => isTaskBusy(task)).map(({ title, status }) => `${title}: ${status}`);
      if (busy.length > 0) throw new Error(`Still busy: ${busy.join('; ')}`);
      return tasks;
    },
    { timeout: 60_000, interval: 50 },
  );
}
