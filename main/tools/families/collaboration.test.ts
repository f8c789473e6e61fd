/*
 * Checks delegation with stubs in place of real sub-tasks. delegate runs the tool with a given
 * service, and endingAs builds one that answers every request with the same status and the same
 * cited link. The tests cover the count of shared evidence, the outcome when no sub-task
 * completes, and the difference between a refusal and a failure after launch.
 */
import { expect, test } from 'vitest';
import { isNothingDone } from '../../../contracts/errors.ts';
import type { TaskStatus } from '../../../contracts/task.ts';
import type { AgentToolServices } from '../services.ts';
import { toolWorkspace } from '../testing.ts';

const request = (objective: string) => ({ role: '审查', objective, expectedOutput: '结论' });
const TASKS = [request('soil pH'), request('crop yield')];

function delegate(tasks: unknown[], delegateParallelTasks: AgentToolServices['delegateParallelTasks']) {
  return toolWorkspace().run('delegate_parallel_tasks', { tasks }, { delegateParallelTasks });
}

/**
 * The link is the same in each summary, so two completed sub-tasks still form one evidence group.
 */
function endingAs(status: TaskStatus): AgentToolServices['delegateParallelTasks'] {
  return async (requests) =>
    requests.map(({ role, objective }) => ({ taskId: objective, role, status, summary: '见 https://example.org/a' }));
}

test('two summaries that cite one source are one group of evidence', async () => {
  const result = await delegate(TASKS, endingAs('completed'));
  expect(result).toMatchObject({ failed: false, collaborationEvidenceAudit: { independentEvidenceGroups: 1 } });
  expect(result.detail).toContain('2/2 个子任务完成；规范化证据组 1 个，共享 1 个');
});

test('a delegation without a completed sub-task fails, but keeps the summaries', async () => {
  const { failed, output } = await delegate(TASKS, endingAs('failed'));
  expect(failed).toBe(true);
  expect(JSON.parse(output)).toMatchObject({
    completed: 0,
    total: 2,
    tasks: [{ status: 'failed' }, { status: 'failed' }],
  });
});

// One task is below the minimum of two, 'Soil   PH' equals 'soil pH' once case and spacing are
// ignored, and 81 characters exceed the role limit by one.
test.each([
  [[request('soil pH')], '协作委派必须包含 2–3 个彼此独立的子任务。'],
  [[request('soil pH'), request('Soil   PH')], '并行子任务的目标不能重复。'],
  [[request('a'), { ...request('b'), role: 'x'.repeat(81) }], '第 2 个子任务说明过长。'],
])('refusal %# creates nothing', async (tasks, message) => {
  await expect(delegate(tasks, endingAs('completed'))).rejects.toMatchObject({ message, nothingDone: true });
});

// Sub-tasks may already exist when the service rejects, so the error must not carry the
// nothing-done mark.
test('a failure after the launch is not taken for one that did nothing', async () => {
  const error = await delegate(TASKS, () => Promise.reject(new Error('协作子任务等待超时。'))).catch(
    (failure: unknown) => failure,
  );
  expect(error).toBeInstanceOf(Error);
  expect(isNothingDone(error)).toBe(false);
});
